import './setup.js';

// In this same process, so that Ctrl+C reaches the program itself.
await import(new URL('../dist/main.js', import.meta.url).href);

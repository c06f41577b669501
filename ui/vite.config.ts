import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';

export default defineConfig({
  root: import.meta.dirname,
  plugins: [react()],
  logLevel: 'warn',
  // Only as a module can the highlighter's worker fetch each grammar on first use.
  worker: { format: 'es' },
  build: {
    outDir: '../dist/ui',
    // The content policy refuses a font that is inlined as a data address.
    assetsInlineLimit: 0,
    // The files come from this machine, so their size on a network is of no interest.
    reportCompressedSize: false,
    chunkSizeWarningLimit: Number.POSITIVE_INFINITY,
  },
});

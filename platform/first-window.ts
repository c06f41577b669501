/** The browser opens its first window before anything is loaded into it. It becomes the splash, and looks like it. */
export const FIRST_WINDOW = { title: 'Oskavel', width: 540, height: 540, background: '#0f1115' };

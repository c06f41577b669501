// The root of the interface: it lays out the window, hears the back end's events and mounts every other view.

export { App } from './app/app';

// The real interface, with a way to its stores.

export * from '../../tests/looks/interface.test-page';
export { changeSettingsKey } from './controls';

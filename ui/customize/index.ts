export { CustomizeView } from './frame/customize-view';
export { MemoryModal } from './memory/memory-modal';

export { attachText } from './attach-text';
export { copyAttachments } from './store/attachments';

import { linkCall } from '../link';

/** The global under which the page keeps the files whose paths it is asking for. */
export const HELD_FILES = 'oskavelHeldFiles';

// Answered by the back end.
/** In a window of our own. A file that lies nowhere on the disk has the path "". */
export const findHeldPaths = linkCall<[count: number], string[]>('held-paths');
/** In the address mode. Answers the path of a new, empty file of that name. */
export const beginUpload = linkCall<[name: string], string>('begin-upload');
export const continueUpload = linkCall<[path: string, base64: string]>('continue-upload');

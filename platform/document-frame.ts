// How a document that may hold anything is confined, in the main window and in a window of its own alike:
//  - it lies in a sandboxed frame on an origin of its own, which takes away windows, dialogs, downloads, devices
//    and the page around it;
//  - the content policy of that page says where the frame may go, which the document's own policy cannot;
//  - the server's headers close what no content policy covers (server/documents.ts).

/**
 * The origin is the document's alone, so it may keep it: without one it cannot cancel a navigation and has no local
 * storage, which `credentialless` forgets with the page. Forms may raise `submit`, and go nowhere.
 * With a colour scheme set, the browser puts white behind a document that expects white.
 */
export function documentFrame(url: string): string {
  return `<iframe src="${url}" title="Artifact" sandbox="allow-scripts allow-same-origin allow-forms" credentialless
    style="display:block;width:100%;height:100%;border:0;color-scheme:dark;background:Canvas"></iframe>`;
}

// Node has WebAssembly, but TypeScript describes it only among the browser's globals.

declare namespace WebAssembly {
  class Memory {
    constructor(pages: { initial: number; maximum?: number });
    readonly buffer: ArrayBuffer;
  }
}

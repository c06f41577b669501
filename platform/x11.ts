// A connection to the X server, for what the browser cannot do for us.

/** The fields that we read, of whichever event has them. */
interface XEvent {
  name: string;
  wid: number;
  parent: number;
  atom: number;
  keycode: number;
  time: number;
}

/** It also has a method for each request, whose callback answers true when it has dealt with the error. */
interface Client {
  on(event: 'event', listener: (event: XEvent) => void): void;
  AllocID(): number;
  terminate(): void;
}

interface Display {
  client: Client;
  screen: [{ root: number }];
  min_keycode: number;
  max_keycode: number;
}

export function isX11Session(): boolean {
  return process.platform === 'linux' && !process.env.WAYLAND_DISPLAY;
}

export type XConnection = Awaited<ReturnType<typeof connectToX>>;

export async function connectToX() {
  // @ts-expect-error The package has no types.
  const { default: x11 } = await import('x11');
  const { client, screen, min_keycode, max_keycode } = await new Promise<Display>((resolve, reject) => {
    const onConnected = (error: Error | undefined, display: Display) => (error ? reject(error) : resolve(display));
    x11.createClient({ shm: false, disableBigRequests: true }, onConnected).on('error', reject);
  });

  return {
    root: screen[0].root,
    keycodes: { first: min_keycode, count: max_keycode - min_keycode + 1 },
    /** Sends a request of the core protocol by its name, and settles when the server has carried it out. */
    request: <Reply = void>(name: string, ...args: unknown[]) =>
      new Promise<Reply>((resolve, reject) => {
        Reflect.get(client, name).call(client, ...args, (error: Error | null, reply: Reply) => {
          if (error) reject(error);
          else resolve(reply);
          return true;
        });
      }),
    /** For a window that we are about to create. */
    newId: () => client.AllocID(),
    onEvent: (listener: (event: XEvent) => void) => client.on('event', listener),
    /** The server drops our grabs and subscriptions with the connection. */
    close: () => client.terminate(),
  };
}

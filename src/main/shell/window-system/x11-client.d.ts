/**
 * The parts of the X client that are used here. Requests without an answer may fail silently, because
 * windows can close at any time.
 */
declare module 'x11' {
  // The value counts only without an error; `XConnection.ask` turns an error into undefined.
  type Answer<Value> = (error: Error | null | undefined, value: Value) => void;

  // One shape for all events, so `name` must be checked first: `atom` is read for PropertyNotify,
  // `parent` for ReparentNotify, `data` for ClientMessage.
  export interface XEvent {
    readonly name: string;
    readonly wid: number;
    readonly parent: number;
    readonly x: number;
    readonly y: number;
    readonly width: number;
    readonly atom: number;
    readonly overrideRedirect: boolean;
    readonly message_type: number;
    readonly data: readonly number[];
  }

  export interface XClient {
    on(event: 'event', listener: (event: XEvent) => void): void;
    on(event: 'error', listener: (error: Error) => void): void;
    on(event: 'end', listener: () => void): void;
    require(extension: 'res', answer: Answer<XResources>): void;
    /**
     * Only reserves an id; the window exists after `CreateWindow` is called with it.
     */
    AllocID(): number;
    InternAtom(onlyIfExists: boolean, name: string, answer: Answer<number>): void;
    CreateWindow(
      window: number,
      parent: number,
      x: number,
      y: number,
      width: number,
      height: number,
      borderWidth: number,
      depth: number,
      kind: number,
      visual: number,
      values: { readonly overrideRedirect: boolean },
    ): void;
    /**
     * A new event mask replaces this client's earlier one for the window, so all wanted flags are
     * combined in one call.
     */
    ChangeWindowAttributes(
      window: number,
      values: { readonly eventMask?: number; readonly backgroundPixel?: number },
    ): void;
    GetWindowAttributes(window: number, answer: Answer<{ readonly mapState: number }>): void;
    GetGeometry(window: number, answer: Answer<{ readonly xPos: number; readonly yPos: number }>): void;
    TranslateCoordinates(
      from: number,
      to: number,
      x: number,
      y: number,
      answer: Answer<{ readonly destX: number; readonly destY: number }>,
    ): void;
    QueryTree(window: number, answer: Answer<{ readonly children: readonly number[] }>): void;
    /**
     * Offset and length count 32-bit words. With length 0 no data arrives, but `bytesAfter` gives
     * the full size, which `#restoreIcon` compares without fetching the icon.
     */
    GetProperty(
      remove: number,
      window: number,
      name: number,
      type: number,
      offset: number,
      length: number,
      answer: Answer<{ readonly data: Buffer; readonly bytesAfter: number }>,
    ): void;
    /**
     * Mode 0 replaces and 2 appends. `setNumbers` sends 300 KiB as 128, 128 and 44 KiB, and only
     * the first part replaces.
     */
    ChangeProperty(
      mode: number,
      window: number,
      name: number,
      type: number,
      format: number,
      data: readonly number[] | Buffer,
    ): void;
    /**
     * The position is relative to the new parent.
     */
    ReparentWindow(window: number, parent: number, x: number, y: number): void;
    ConfigureWindow(window: number, values: { readonly x: number; readonly y: number }): void;
    DestroyWindow(window: number): void;
    MapWindow(window: number): void;
    UnmapWindow(window: number): void;
    SendEvent(to: number, propagate: number, eventMask: number, event: object): void;
    SendClientMessage(
      to: number,
      window: number,
      type: number,
      format: number,
      data: readonly number[],
    ): void;
    terminate(): void;
  }

  export interface XResources {
    /**
     * Any window id of a program can stand for its client; with mask 2, the first value is the
     * process id.
     */
    QueryClientIds(
      specs: readonly { readonly client: number; readonly mask: number }[],
      answer: Answer<readonly { readonly value: readonly number[] }[]>,
    ): void;
  }

  // With a mask of 0x1fffff, `programOf` turns window 0x2400007 into 0x2400000, the same for all
  // windows of that program.
  export interface XDisplay {
    /** The bits of an id that differ between the resources of one program. */
    readonly resource_mask: number;
    readonly client: XClient;
    readonly screen: readonly { readonly root: number }[];
  }

  const x11: {
    readonly eventMask: Readonly<
      Record<'StructureNotify' | 'SubstructureNotify' | 'SubstructureRedirect' | 'PropertyChange', number>
    >;
    /**
     * The client is returned before the answer arrives, so an error listener can be added in time
     * to reject a failed connection.
     */
    createClient(options: { readonly shm: false }, answer: Answer<XDisplay>): XClient;
  };
  export default x11;
}

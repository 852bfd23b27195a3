/**
 * The foreign page beside a conversation. It runs in a browser of its own; an application page has its pictures and
 * passes on what the person does in them. Which page it is, its size and its address are a matter of `vl:browser`.
 */
export interface ViewApi {
  /**
   * Shows what the host shows in this window, until `close`. At rest nothing comes. While nobody looks, close it: the
   * page itself goes on, and its pictures cost nothing. The next one comes when the listener is done with the last.
   */
  open(listener: (sight: ViewSight) => void | Promise<void>): ViewStream
}

export type ViewSight =
  /** PNG, of the whole page that is in sight. */
  | { kind: 'picture'; data: Uint8Array<ArrayBuffer>; width: number; height: number }
  /** What the pointer looks like there, as in a style sheet. */
  | { kind: 'cursor'; cursor: string }
  /** There is no page any more, or none yet. The stream goes on with the next one. */
  | { kind: 'empty' }

export interface ViewStream {
  send(input: ViewInput): void
  close(): void
}

/** As the events of pages have them. */
export interface HeldKeys {
  ctrlKey: boolean
  shiftKey: boolean
  altKey: boolean
  metaKey: boolean
}

/** Where something happens, as a part (0 to 1) of the picture's width and height. */
export interface ViewPoint {
  x: number
  y: number
}

export type ViewInput =
  /** `button` and `buttons` as the event has them, `clicks` from its `detail` (2 for a double click). */
  | ({ kind: 'pointer'; type: 'down' | 'up' | 'move'; button: number; buttons: number; clicks: number } & ViewPoint &
      HeldKeys)
  /** In pixels. */
  | ({ kind: 'wheel'; deltaX: number; deltaY: number } & ViewPoint & HeldKeys)
  /** Copying, cutting and pasting are keys like all others. */
  | ({
      kind: 'key'
      type: 'down' | 'up'
      key: string
      code: string
      keyCode: number
      location: number
      repeat: boolean
    } & HeldKeys)
  /** What an input method is writing; the last word of it comes as `text`. */
  | { kind: 'composing'; text: string }
  | { kind: 'text'; text: string }
  /** Whether the person's keys go to the page. */
  | { kind: 'focus'; focused: boolean }

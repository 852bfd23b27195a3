/**
 * The wire between a page and the host, as the desktop shell hands it to the bridge script: before any code of the
 * page runs, in main frames only, and under no global name.
 */
export interface HostPort {
  /** Asks the host; a refusal rejects with exactly the host's message. */
  invoke(channel: string, ...values: unknown[]): Promise<unknown>
  /** Tells the host and expects nothing. */
  send(channel: string, ...values: unknown[]): void
  /** Hears what the host pushes on a channel. */
  listen(channel: string, hear: (...values: unknown[]) => void): () => void
  /** The real path of a file that the person dropped or chose; only the host can know it. Empty when it has none. */
  pathForFile(file: object): Promise<string>
}

/** So many characters a page may say at once, as JSON. */
export const mostSaid = 33_554_432

/** What the bridge script exports: called once a document, with the wire. */
export interface BridgeScript {
  install(port: HostPort): void
}

/** What others take from plugins: each looks in the plugin's folder for its own part, as for tool servers or skills. */

/** One that works now: the person has looked at it and switched it on. */
export interface ActivePlugin {
  /** As routes have it. */
  name: string
  displayName: string
  /** Its files, as they were when the person looked at them. */
  folder: string
}

/** Asked at the start of each turn, since any Engine can have changed it. */
export type ActivePlugins = () => Promise<readonly ActivePlugin[]>

/** This one leads to the person's screen. Its server isn't offered with the others: the Engine has a tool for it. */
export const screenPlugin = 'computer-use'

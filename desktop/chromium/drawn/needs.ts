import type { Displays } from '#desktop/shell.ts'

/** What the shell needs for all that it draws itself. */
export interface DrawnNeeds {
  system: NodeJS.Platform
  /** The application's name, as titles and menus say it, and its version. */
  name: string
  version: string
  /** Where the built documents lie: `dist/host/shell`. */
  documents: string
  home: string
  user: string
  languages(): readonly string[]
  /** Whether to draw dark where no page shows the person's own choice. */
  dark(): boolean
  displays: Displays
  quit(): void
}

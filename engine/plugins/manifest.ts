/**
 * A plugin is a folder with a `plugin.json` and what it has of these:
 *
 *     skills/NAME/SKILL.md   what the agent can read up on
 *     commands/NAME.md       what the person can call by "/"
 *     agents/NAME.toml       how agents of a mission can work: see `engine/missions/profiles.ts`
 *     hooks.toml             what runs when something happens
 *     mcp.json               servers of tools
 *     ui/                    scripts, styles and pictures of its interfaces
 *
 * Installing runs nothing, so its programs are whole files. `plugin.json` says who it is, and which script of `ui/` draws
 * in which place:
 *
 *     { "name": "notepad", "display_name": "Notepad", "version": "1.0.0", "description": "…", "author": "…",
 *       "license": "…", "repository": "https://…", "platforms": ["linux"], "ui": { "workpane.panel": "panel.js" } }
 *
 * Only the name has to be there.
 */
import { join } from 'node:path'
import { PLUGIN_SLOTS, type PluginSlot } from '#core/plugins/slots.ts'
import { isPluginRelativePath } from '#core/plugins/urls.ts'
import { z } from '#core/schema.ts'
import { readOrdinaryText } from '#engine/run/ordinary.ts'

/** Requests that are about no plugin have these in the place of a name. */
const reserved = ['catalog', 'install', 'import', 'bmh']

export const isPluginName = (name: unknown): name is string =>
  typeof name === 'string' &&
  /^[a-z0-9][a-z0-9_.-]{0,63}$/.test(name) &&
  !name.includes('..') &&
  !reserved.includes(name)

const words = (most: number) => z.string('has to be a text').trim().max(most, 'is too long')

export const aboutPlugin = {
  display_name: words(100).optional(),
  version: words(100).optional(),
  description: words(2000).optional(),
  author: words(200).optional(),
  platforms: z.array(words(50), 'has to be a list').max(20, 'is too long').optional(),
}

const Manifest = z.object({
  name: z.string('has to be a text').refine(isPluginName, 'is made of small letters, digits and . _ -'),
  ...aboutPlugin,
  license: words(200).optional(),
  repository: words(2000).optional(),
  ui: z
    .partialRecord(
      z.enum(PLUGIN_SLOTS),
      z.string('has to be a text').refine(isPluginRelativePath, 'has to be a path from the folder ui'),
      'has to be a record of places',
    )
    .optional(),
})
export type Manifest = z.infer<typeof Manifest>
export type Interfaces = Partial<Record<PluginSlot, string>>

export const manifestFile = 'plugin.json'
const largest = 256 * 1024

/** Never rejects. What is wrong is said in words for the person. */
export async function readManifest(folder: string): Promise<Manifest | { problem: string }> {
  const path = join(folder, manifestFile)
  try {
    const read = Manifest.safeParse(JSON.parse(await readOrdinaryText(path, largest)))
    if (read.success) return read.data
    const { path: place, message } = read.error.issues[0]!
    return { problem: `${manifestFile}: ${place.join('.') || 'it'} ${message}.` }
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException
    return { problem: code === 'ENOENT' ? `It has no ${manifestFile}.` : `${manifestFile} can’t be read: ${message}` }
  }
}

const systems: Partial<Record<NodeJS.Platform, readonly string[]>> = {
  darwin: ['macos', 'darwin', 'mac'],
  win32: ['windows', 'win32', 'win'],
  linux: ['linux'],
}

/** One that names no system is for all. */
export const runsHere = (platforms: readonly string[] = []) =>
  !platforms.length || platforms.some((name) => systems[process.platform]?.includes(name.toLowerCase()))

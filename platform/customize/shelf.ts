/** The catalog that plugins are saved from: the one that comes with the program. */
import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { resolve, sep } from 'node:path'
import { AccountCatalogEntry } from '#core/records/savedPlugins.ts'

export interface Shelf {
  /** Another one as soon as anything in it has changed. */
  revision: string
  entries: AccountCatalogEntry[]
}

/** Without a folder it is empty. What can't be read is left out. */
export function readShelf(folder: string | null): Shelf {
  const hash = createHash('sha1')
  const entries: AccountCatalogEntry[] = []
  function read(...path: string[]) {
    const file = resolve(folder!, ...path)
    if (!file.startsWith(resolve(folder!) + sep)) return null
    try {
      const text = readFileSync(file, 'utf8')
      hash.update(text)
      return JSON.parse(text)
    } catch {
      return null
    }
  }
  const { plugins = [] } = (folder && read('marketplace.json')) || {}
  for (const { source } of plugins) {
    const {
      name: id,
      display_name: displayName = id,
      version = '',
      description = '',
    } = read(source, 'plugin.json') ?? {}
    const entry = AccountCatalogEntry.safeParse({ id, displayName, version, description })
    if (entry.success && !entries.some((one) => one.id === id)) entries.push(entry.data)
  }
  return { revision: hash.digest('hex'), entries }
}

import { readFile } from 'node:fs/promises'
import { join, resolve } from 'node:path'

/** Linux desktops keep the names of these folders, which follow the person's language, in a small file. */
export async function namedFolders(home: string): Promise<Record<string, string>> {
  try {
    const text = await readFile(join(home, '.config/user-dirs.dirs'), 'utf8')
    const lines = text.matchAll(/^\s*(XDG_\w+_DIR)="(.+)"\s*$/gm)
    return Object.fromEntries([...lines].map(([, name, path]) => [name, resolve(path!.replace(/^\$HOME/, home))]))
  } catch {
    return {}
  }
}

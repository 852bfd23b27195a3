/** Archives of plugins: `.tar.gz`, as packages and repositories are offered. */
import { mkdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { gunzip } from 'node:zlib'
import { largestPlugin, TreeTrouble } from './tree.ts'

/** Never writes outside of `folder`. Throws at whatever would lead out, and at links, of which a plugin needs none. */
export async function unpack(archive: Uint8Array, folder: string) {
  // Room for what stands between the files.
  const tar = await promisify(gunzip)(archive, { maxOutputLength: largestPlugin * 1.2 })
  // Loaded with the first archive.
  const { unpackTar } = await import('modern-tar')
  for (const { header, data } of await unpackTar(tar)) {
    const path = header.name.replace(/^(\.\/)+/, '').replace(/\/$/, '')
    if (header.type === 'directory' || header.type === 'pax-global-header' || !path) continue
    if (header.type !== 'file') throw new TreeTrouble(`“${path}” is no ordinary file.`)
    const isPlain = path.split('/').every((part) => part && part !== '.' && part !== '..' && !/[\\:\0]/.test(part))
    if (!isPlain) throw new TreeTrouble(`“${path}” leads out of the archive.`)
    await mkdir(dirname(join(folder, path)), { recursive: true })
    await writeFile(join(folder, path), data ?? '', { mode: (header.mode ?? 0) & 0o100 ? 0o755 : 0o644 })
  }
}

/**
 * Puts folders where the person finds them. None can take the place of another in a single step, so what an Engine leaves
 * that is killed meanwhile is put right by the next one: there is the old folder or the new one, and nothing beside it.
 */
import { existsSync } from 'node:fs'
import { readdir, rename, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'

const besides = (folder: string) => {
  const beside = (what: string) => join(dirname(folder), `.${basename(folder)}.ridavuz-${what}`)
  return { draft: beside('new'), old: beside('old') }
}

/** `fill` makes the new folder. Nobody else may be at work there, here and below. */
export async function putInPlace(folder: string, fill: (draft: string) => Promise<void>) {
  const { draft, old } = besides(folder)
  await tidyBeside(folder)
  try {
    await fill(draft)
    if (existsSync(folder)) await rename(folder, old)
    await rename(draft, folder)
  } finally {
    await tidyBeside(folder)
  }
}

export async function tidyBeside(folder: string) {
  const { draft, old } = besides(folder)
  if (existsSync(old) && !existsSync(folder)) await rename(old, folder)
  for (const left of [draft, old]) await rm(left, { recursive: true, force: true })
}

/** The folders of a place beside which something lies that isn't theirs. */
export async function findLeft(place: string): Promise<string[]> {
  const names = await readdir(place).catch(() => [])
  const left = names.flatMap((name) => /^\.(.+)\.ridavuz-(?:new|old)$/.exec(name)?.[1] ?? [])
  return [...new Set(left)].map((name) => join(place, name))
}

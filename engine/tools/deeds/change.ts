import { createHash } from 'node:crypto'
import type { FileContent } from '#engine/workspace/files.ts'
import { PathRefused } from '#engine/workspace/paths.ts'
import { cutLines, deed, done, type Outcome, type Place, rowLimit, size } from './deed.ts'
import { type Difference, difference } from './difference.ts'

export interface Change {
  tool: 'write_file' | 'edit_file'
  path: string
  /** What the file shall hold, given what it holds now; null stands for none. What it throws ends the row as failed. */
  make(before: FileContent | null): string
}

export interface Changed extends Difference {
  isNew: boolean
  revision: string
  /** What the person's hooks have changed in it since it was written. */
  tidied: string
}

/** Changes a file, once the person has seen what changes. It is written only as long as it still is what they saw. */
export async function changeFile(place: Place, { tool, path, make }: Change): Promise<Outcome<Changed>> {
  const { turn, workspaces, fence } = place
  const { inside, isTrusted } = fence
  let before: FileContent | null = null
  let content = ''
  let problem: unknown = null
  try {
    before = await workspaces.files.read(inside, path, { signal: turn.signal }).catch((error: unknown) => {
      if (error instanceof PathRefused && error.why === 'not_found') return null
      throw error
    })
    content = make(before)
  } catch (error) {
    if (turn.signal.aborted) throw turn.signal.reason
    problem = error
  }
  const change = difference(path, before && textOf(before), content)
  // The person decides by what changes, not by what the whole file will be.
  const input = problem ? { path } : tool === 'edit_file' ? { path, diff: change.diff } : { path, content }
  const summary = `${tool === 'edit_file' ? 'Edit' : 'Write'} ${path}`
  const more = tool === 'write_file' && before?.content && change.diff ? { diff: change.diff } : {}
  const call = { kind: 'file_change', name: tool, input: { ...input, ...more }, summary, tellsFiles: true } as const
  return deed(place, call, async (row) => {
    if (problem) throw problem
    const found = await inside.find(path, true)
    // What is written there runs later, or decides what may run; a link may lead there under another name.
    const isCommand = [found.path, found.real.slice(inside.root.length)].some(givesCommands)
    const grantKey = `${tool === 'edit_file' ? 'edit' : 'write'} ${found.path}`
    const answer = await row.allowed({
      kind: isCommand ? 'command' : 'edit',
      summary,
      description: describe(tool, before, change),
      // A yes to that is one to this very content, and to no other.
      grantKey: isCommand ? `${grantKey} ${createHash('sha256').update(content).digest('hex')}` : grantKey,
      trusted: isTrusted,
      ...(isCommand && { makesNoRule: true }),
    })
    if (answer !== 'yes') return { how: answer }
    const { revision: written, made } = await workspaces.files.write(inside, path, content, before?.revision ?? null)
    const hasHooks = await row.done?.({ status: 'completed', detail: change.diff })
    const now = hasHooks ? await workspaces.files.read(inside, path).catch(() => null) : null
    const isTidied = now?.encoding === 'utf-8' && !now.truncated && now.revision !== written
    // It belongs to this call as well: what is shown, and brought back, is the file as it was left.
    const { diff, added, removed } = isTidied ? difference(path, before && textOf(before), now.content) : change
    const revision = isTidied ? now.revision : written
    const shown = cutLines(diff || 'No change', rowLimit)
    await row.end({
      status: 'completed',
      ...shown,
      metadata: { ...shown.metadata, diff: shown.detail, added, removed },
      wrote: {
        ...{ path: found.path, made },
        before: before ? contentOf(before) : undefined,
        after: revision,
        diff,
        added,
        removed,
      },
    })
    const tidied = isTidied ? difference(path, content, now.content).diff : ''
    return done({ ...{ diff, added, removed, revision, tidied }, isNew: !before })
  })
}

/** Empty for what is none, or isn't known whole. */
const textOf = ({ content, encoding, truncated }: FileContent) => (encoding === 'utf-8' && !truncated ? content : '')

/** All of a file, if it is known. */
const contentOf = ({ content, encoding, truncated }: FileContent) =>
  truncated ? null : Buffer.from(content, encoding === 'utf-8' ? 'utf8' : 'base64')

function describe(tool: Change['tool'], before: FileContent | null, { added, removed }: Difference): string {
  if (!before) return 'Makes a new file.'
  if (tool === 'write_file') return `Replaces a file of ${size(before.size)}.`
  return `Lines: ${added} added, ${removed} removed.`
}

export const givesCommands = (path: string) =>
  /(^|[\\/])\.ridavuz[\\/](agents[\\/]|(hooks|permissions|sandbox)\.toml$)/i.test(path)

/**
 * The files of a conversation on their way to another computer, by git alone: all commits, and what isn't committed yet as
 * one more. The folder and its index stay as they are. What git ignores stays behind, and what was staged no longer is.
 */
import { copyFile, lstat, mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { gitKey } from '#core/git/key.ts'
import { gitEnvironment, gitOptions } from '#core/git/options.ts'
import { record } from '#core/records/open.ts'
import { z } from '#core/schema.ts'
import { redactSecrets } from '#core/secrets/redact.ts'
import type { Said } from '#engine/workspace/askGit.ts'
import { begunIn } from '#engine/workspace/gitState.ts'
import type { Workspaces } from '#engine/workspace/workspaces.ts'
import type { Worktrees } from '#engine/workspace/worktrees.ts'

/** Where both sides meet, and what opens it. */
export interface Meeting {
  address: string
  key: string
}

const Name = z.string().regex(/^[0-9a-f]{40,64}$/)

/** What lies there. */
export const Parcel = record(() => ({
  /** The last commit; null before the first. */
  base: Name.nullable(),
  /** All files as one commit on it. */
  files: Name,
  /** What else goes along, as one file. */
  more: Name,
  branch: z
    .string()
    .regex(/^[^\s\0-][^\s\0]*$/)
    .nullable(),
  /** What the folder is called, and where in it the conversation works. */
  name: z.string().regex(/^(?!\.+$)[^/\\\0]+$/),
  /** Who commits there. */
  author: record(() => ({ name: z.string().max(200), email: z.string().max(200) })),
  within: z.string().regex(/^(?!\/)(?!.*(^|\/)\.\.(\/|$))[^\\\0]*$/),
}))
export type Parcel = z.infer<typeof Parcel>

/** Why it can't be done, in words for the person. */
export class Refusal extends Error {}

const who = Object.fromEntries(
  ['AUTHOR', 'COMMITTER'].flatMap((role) => [
    [`GIT_${role}_NAME`, 'Ridavuz'],
    [`GIT_${role}_EMAIL`, 'move@ridavuz.invalid'],
  ]),
)
const filesRef = 'refs/moves/files'
const moreRef = 'refs/moves/more'

export type Haulage = ReturnType<typeof createHaulage>

export function createHaulage({ workspaces, worktrees }: { workspaces: Workspaces; worktrees: Worktrees }) {
  const { git, run, trust } = workspaces

  const said = (answer: Said): string => {
    if (!answer.ok) throw new Refusal(redactSecrets(answer.problem).slice(-600) || 'Git could not do it.')
    return answer.output.toString().trim()
  }
  const look = async (folder: string, ...args: string[]) => said(await git.read(folder, args))
  const lookFor = async (folder: string, ...args: string[]) => {
    const answer = await git.read(folder, args)
    return answer.ok ? answer.output.toString().trim() : ''
  }
  const act = async (folder: string, args: string[], environment?: Record<string, string>) =>
    said(await git.act(folder, args, { ...(environment && { environment }), sends: true }))

  const setting = (folder: string, name: string) => lookFor(folder, 'config', '--get', `user.${name}`)

  async function isThere(path: string) {
    return (await lstat(path).catch(() => null)) !== null
  }

  /** On a computer of the cloud all that lies there is the person's own, also the repository that the folder is a part of. */
  async function prepare(folder: string) {
    await trust.set(folder, true)
    const top = await lookFor(folder, 'rev-parse', '--show-toplevel')
    if (top) await trust.set(top, true)
    else await begin(folder)
  }

  async function begin(folder: string) {
    const file = await run.find('git')
    if (!file) throw new Refusal('Git is not installed.')
    const ended = await run.program({
      ...{ file, args: [...gitOptions, 'init', '--quiet', '--template='], folder, environment: gitEnvironment },
      timeLimit: 30_000,
    })
    if (ended.exitCode !== 0) throw new Refusal(ended.errors.trim())
  }

  /** Throws what hinders it, if something does. */
  async function check(folder: string): Promise<string> {
    if (!(await trust.isTrusted(folder))) throw new Refusal('You haven’t said yet that you trust this folder.')
    const top = await lookFor(folder, 'rev-parse', '--show-toplevel')
    if (!top) throw new Refusal('Only sessions in a folder with git can move.')
    const { merging, rebasing } = await begunIn(top)
    if (merging || rebasing) throw new Refusal('A merge or rebase is under way in this folder. Finish it first.')
    return top
  }

  /** `more` is read when everything else is ready. */
  async function send(folder: string, meeting: Meeting, more: () => string): Promise<Parcel> {
    const top = await check(folder)
    const aside = await mkdtemp(join(tmpdir(), 'ridavuz-move-'))
    try {
      const own = join(aside, 'index')
      await copyFile(await look(top, 'rev-parse', '--path-format=absolute', '--git-path', 'index'), own).catch(() => {})
      const index = { GIT_INDEX_FILE: own, ...who }
      // The person trusts the folder that they work in, and perhaps not the one around it.
      await act(folder, ['add', '--all', '--', ':/'], index)
      const tree = await act(folder, ['write-tree'], index)
      const base = (await lookFor(top, 'rev-parse', '--verify', '--quiet', 'HEAD')) || null
      const parents = base ? ['-p', base] : []
      const files = await act(folder, ['commit-tree', ...parents, '-m', 'What isn’t committed yet', tree], who)
      const text = join(aside, 'more')
      await writeFile(text, more(), { mode: 0o600 })
      const blob = await act(folder, ['hash-object', '-w', '--no-filters', '--', text])
      const refs = [`+${files}:${filesRef}`, `+${blob}:${moreRef}`]
      await act(
        folder,
        ['push', '--quiet', '--no-verify', meeting.address, ...refs],
        gitKey(meeting.address, meeting.key),
      )
      return {
        ...{ base, files, more: blob, name: basename(top) },
        branch: (await lookFor(top, 'symbolic-ref', '--quiet', '--short', 'HEAD')) || null,
        author: { name: await setting(top, 'name'), email: await setting(top, 'email') },
        within: (await look(folder, 'rev-parse', '--show-prefix')).replace(/\/$/, ''),
      }
    } finally {
      await rm(aside, { recursive: true, force: true })
    }
  }

  async function fetch(folder: string, { address, key }: Meeting) {
    const options = ['--quiet', '--no-tags', '--no-write-fetch-head', '--no-recurse-submodules']
    await act(folder, ['fetch', ...options, address, filesRef, moreRef], gitKey(address, key))
  }

  const readMore = (folder: string, { more }: Parcel) => act(folder, ['cat-file', 'blob', more])

  /** Brings what wasn't committed into a folder that stands at its base. */
  async function fill(folder: string, { base, files }: Parcel) {
    if (base) {
      await act(folder, ['read-tree', '-u', '-m', 'HEAD', files])
      await act(folder, ['reset', '--quiet'])
    } else {
      await act(folder, ['read-tree', '-u', '--reset', files])
      await act(folder, ['read-tree', '--empty'])
    }
  }

  /**
   * Into a folder that is only for this, which may have some of it already. Nobody has said yet whether they trust what
   * comes there, unless `trusted` says so.
   */
  async function takeInto(folder: string, meeting: Meeting, parcel: Parcel, trusted: boolean) {
    await mkdir(folder, { recursive: true })
    const place = join(folder, parcel.within)
    for (const one of [folder, place]) await trust.set(one, trusted)
    if (!(await isThere(join(folder, '.git')))) await begin(folder)
    for (const name of ['name', 'email'] as const) {
      const own = parcel.author[name]
      if (own && !(await setting(folder, name))) await look(folder, 'config', `user.${name}`, own)
    }
    await fetch(folder, meeting)
    if (parcel.base) await act(folder, ['checkout', '--quiet', '--force', '-B', parcel.branch ?? 'main', parcel.base])
    await fill(folder, parcel)
    return { folder: place, branch: parcel.branch, more: await readMore(folder, parcel) }
  }

  /**
   * Beside the work of the person: into a new worktree of `checkout`. Null where that is another repository. What has left
   * from there is trusted as it was.
   */
  async function takeBeside(checkout: string, meeting: Meeting, parcel: Parcel, hasLeft: boolean) {
    const { base, branch } = parcel
    const layout = await worktrees.layoutOf(checkout)
    if (!layout || !base || !(await trust.isTrusted(checkout))) return null
    await fetch(checkout, meeting)
    const isSame = await lookFor(checkout, 'merge-base', 'HEAD', base)
    if (!isSame) return null
    const wanted = `${branch ?? 'work'}-from-cloud`
    const isTaken = (name: string) => lookFor(checkout, 'rev-parse', '--verify', '--quiet', `refs/heads/${name}`)
    let name = wanted
    for (let more = 2; await isTaken(name); more++) name = `${wanted}-${more}`
    const made = await worktrees.make(checkout, layout, name, base)
    if ('why' in made) throw new Refusal(made.message)
    const place = join(made.path, parcel.within)
    for (const one of [made.path, place]) await trust.set(one, hasLeft)
    await fill(made.path, parcel)
    return { folder: place, branch: name, more: await readMore(made.path, parcel) }
  }

  /** A folder of that name that isn't there yet. */
  async function freeFolder(place: string, name: string) {
    let folder = join(place, name)
    for (let more = 2; await isThere(folder); more++) folder = join(place, `${name}-${more}`)
    return folder
  }

  return { check, prepare, send, takeInto, takeBeside, freeFolder }
}

/** What pages ask about the folder that this Engine works in, or about the one of a conversation. */
import { realpath } from 'node:fs/promises'
import { workspaceLines } from '#core/engine/workspace.ts'
import { answers } from '#engine/http/answers.ts'
import { type Answer, ok, problem, type Route, text } from '#engine/http/route.ts'
import type { Hooks } from '#engine/hooks/hooks.ts'
import { givesCommands } from '#engine/tools/deeds/change.ts'
import { bestPaths, type Listing } from './every.ts'
import type { GitAnswer } from './git.ts'
import { createListings } from './listings.ts'
import { type Inside, PathRefused } from './paths.ts'
import { count, createScope, type ScopeNeeds } from './scope.ts'

export interface WorkspaceRoutesNeeds extends ScopeNeeds {
  /** Told of what the person themselves write into what runs in their folders. */
  hooks?: Pick<Hooks, 'personWrites'>
  hasChangedIn?(thread: string, folder: string): boolean
}

export function workspaceRoutes({ hooks, hasChangedIn, ...needs }: WorkspaceRoutesNeeds): Route[] {
  const { files, git, trust } = needs.workspaces
  const within = createScope(needs)
  const listings = createListings(git)

  /** The folder whose trust is meant: this one, or another in which a branch of the same repository is checked out. */
  async function trustable(inside: Inside, wanted: string | undefined): Promise<string | null> {
    const real = wanted === undefined ? inside.root : await realpath(wanted).catch(() => null)
    if (real === inside.root) return real
    const others = await Promise.all((await git.worktrees(inside.root)).map((path) => realpath(path).catch(() => null)))
    return others.includes(real) ? real : null
  }

  /** Where a file was made, if the conversation doesn't work there any more. */
  function enterEarlier(thread: string | null, folder: string) {
    if (thread !== null && hasChangedIn?.(thread, folder)) return needs.workspaces.enter(folder)
    throw new PathRefused('outside', `This conversation has made nothing in ${folder}.`)
  }

  return answers(workspaceLines, {
    'GET /v1/workspace/status': within(async (inside, { query }) => {
      const named = query.get('workspace')
      if (named !== null) {
        const other = await realpath(named).catch(() => named)
        return ok({ workspace: other, workspace_trusted: await trust.isTrusted(other) })
      }
      const [trusted, status] = await Promise.all([trust.isTrusted(inside.root), git.status(inside.root)])
      const known = status.kind === 'known' ? status : null
      return ok({
        workspace: inside.root,
        workspace_trusted: trusted,
        git_repo: status.kind !== 'none',
        ...(known?.branch ? { branch: known.branch } : {}),
        staged: known?.staged ?? 0,
        unstaged: known?.unstaged ?? 0,
        untracked: known?.untracked ?? 0,
        ...(status.kind === 'unavailable' ? { status_unavailable: true } : {}),
      })
    }),

    'GET /v1/workspace/diff': within(async (inside, { query }) => {
      const limit = Math.min(count(query, 'limit') ?? 256 * 1024, 8 * 1024 * 1024)
      const base = query.get('base') || null
      return fromGit(await git.diff(inside.root, limit, base), { files: [], diff: '', truncated: false }, (diff) => ({
        files: diff.files,
        diff: diff.diff,
        truncated: diff.truncated,
        ...(base ? { base } : {}),
      }))
    }),

    'GET /v1/changes': within(async (inside) =>
      fromGit(await git.status(inside.root), { files: [] }, (status) => ({
        files: status.files.map(({ path, status }) => ({ path, status })),
      })),
    ),

    'GET /v1/workspace/files': within(async (inside, { query }) => {
      const place = await inside.find(query.get('path') ?? '')
      const entries = (await inside.list(place))
        .map((entry) => ({
          name: entry.name,
          path: place.path ? `${place.path}/${entry.name}` : entry.name,
          kind: entry.isDirectory() ? 'directory' : entry.isSymbolicLink() ? 'symlink' : 'file',
        }))
        .sort((a, b) => Number(b.kind === 'directory') - Number(a.kind === 'directory') || byName(a.name, b.name))
      const limit = Math.min(count(query, 'limit') ?? mostEntries, mostEntries)
      return ok({ entries: entries.slice(0, limit), truncated: entries.length > limit })
    }),

    'GET /v1/workspace/files/search': within(async (inside, { query }) => {
      const limit = Math.min(count(query, 'limit') ?? 50, 1000)
      const best = ({ paths }: Listing) => bestPaths(paths, query.get('query') ?? '', limit)
      const found = best(await listings.of(inside))
      return ok({ paths: found.length > 0 ? found : best(await listings.renewed(inside)) })
    }),

    'GET /v1/workspace/files/read': within(async (inside, { query, signal }) => {
      const path = query.get('path')
      if (!path) return problem(400, 'invalid_path', 'Which file?')
      const madeIn = query.get('made_in') || inside.root
      const place = madeIn === inside.root ? inside : await enterEarlier(query.get('thread_id'), madeIn)
      return ok(await files.read(place, path, { offset: count(query, 'offset'), limit: count(query, 'limit'), signal }))
    }),

    'PUT /v1/workspace/files': within(async (inside, { body }) => {
      const { path, content, encoding = 'utf-8', expected_revision: expected = null } = body
      if (typeof path !== 'string' || typeof content !== 'string' || encoding !== 'utf-8') {
        return problem(400, 'invalid_body', 'A file needs a path and a text.')
      }
      if (expected !== null && !/^[0-9a-f]{64}$/.test(String(expected))) {
        return problem(400, 'invalid_revision', 'That is not a revision.')
      }
      const settle = givesCommands((await inside.find(path, true)).path) && (await hooks?.personWrites(inside.root))
      const { revision } = await files.write(inside, path, content, expected as string | null)
      if (settle) await settle()
      listings.add(inside.root, path)
      return ok({ path, revision })
    }),

    'POST /v1/workspace/trust': within(async (inside, { body: { trusted, workspace } }) => {
      if (typeof trusted !== 'boolean') return problem(400, 'invalid_body', 'Trusted, or not?')
      const place = await trustable(inside, text(workspace))
      if (!place) return problem(403, 'other_folder', 'That folder belongs to another window.')
      await trust.set(place, trusted)
      return ok({ workspace_trusted: await trust.isTrusted(place) })
    }),
  })
}

const mostEntries = 20_000

const byName = new Intl.Collator('en', { numeric: true }).compare

function fromGit<Known extends object, Body extends object>(
  answer: GitAnswer<Known>,
  none: Body,
  shape: (known: Known) => Body,
): Answer<Body & { git_repo: boolean }> {
  if (answer.kind === 'none') return ok({ git_repo: false, ...none })
  if (answer.kind === 'unavailable') return problem(422, 'status_unavailable', answer.reason || 'Git gives no answer.')
  return ok({ git_repo: true, ...shape(answer) })
}

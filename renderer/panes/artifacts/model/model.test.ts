/*
 * Checks the lists of what a conversation has made without drawing anything: the strip under a
 * reply, the whole list with its choice of one, and the plan as Markdown. Tool calls are built by
 * hand and folded into a thread state, which the collecting function then reads with a folder of
 * '/work' or none. The cases turn mostly on what counts as the same thing, which source wins, and
 * in what order things stand.
 */
import { expect, it } from 'vitest'
import { newThreadAgent } from '#renderer/foundation/thread/agents.ts'
import { upsertEntry } from '#renderer/foundation/thread/entries.ts'
import { initialThreadState } from '#renderer/foundation/thread/state.ts'
import type { ThreadAgent, ThreadState, ToolEntry } from '#renderer/foundation/thread/types.ts'
import { collectConversationArtifacts, resolveSelectedArtifact, withAskedArtifact } from './artifacts.ts'
import { artifactKindForPath } from '#core/files/artifactKinds.ts'
import { planMarkdown } from './plan.ts'
import { turnStripArtifacts } from './strip.ts'

let count = 0
/**
 * The counter gives each call its own id, so none takes the place of another in the state. A null
 * path leaves the tool's input out, and whatever is in the last argument wins over the defaults.
 */
function call(path: string | null, more: Partial<ToolEntry['item']> = {}): ToolEntry {
  const id = `call${++count}`
  const metadata = path === null ? {} : { tool_input: JSON.stringify({ path }) }
  const item = { id, turn_id: 't', kind: 'file_change', status: 'completed', summary: '', metadata, ...more }
  return { kind: 'tool', id, turnId: 't', item: item as ToolEntry['item'] }
}

const start = initialThreadState({ threadId: 'thr' })
/**
 * Entries go in by upsertEntry, as the state keeps them in its own structure and not as a plain
 * array.
 */
const stateOf = (calls: readonly ToolEntry[], more: Partial<ThreadState> = {}): ThreadState =>
  calls.reduce<ThreadState>((state, entry) => upsertEntry(state, entry), { ...start, ...more })
const titles = (state: ThreadState) => collectConversationArtifacts(state, '/work', null).map(({ title }) => title)

it('tells by its name what a file is to people', () => {
  // Capitals don't matter, and only an ending of the last name counts: 'a.b/c' has its dot in the
  // folder. A name that merely begins with a dot, such as '.env' or 'a/.html', has no ending.
  const names = ['a/REPORT.CSV', 'notes.MD', '.env', 'a/.html', 'Makefile', 'a.b/c', 'x.svg']
  expect(names.map(artifactKindForPath)).toEqual(['report', 'document', null, null, null, null, 'preview'])
})

it('lists under a reply what its turn has made inside the folder, once', () => {
  // The first two are one file, 'docs/a.md', once the folder is taken off. The third lies outside,
  // the fourth has failed, 'c.ts' is of no kind that is shown, and the last belongs to another
  // turn.
  const calls = [
    call('/work/docs/a.md'),
    call('docs/a.md'),
    call('../secret.md'),
    call('b.html', { status: 'failed' }),
    call(null, { kind: 'tool_call', artifact_refs: ['c.png', 'c.ts'] }),
    { ...call('other.md'), turnId: 'other' },
  ]
  expect(turnStripArtifacts(calls, 't', '/work')).toEqual([
    { path: 'docs/a.md', name: 'a.md', dir: 'docs', kind: 'document' },
    { path: 'c.png', name: 'c.png', dir: '', kind: 'preview' },
  ])
})

it('lists each thing of a conversation once, with its last change', () => {
  // '/work/a.md' comes down to 'a.md', so the third call only moves the date of the first.
  // 'done.md' is left out because the agent's published changes cover it.
  const calls = [
    call('a.md', { ended_at: '2026-01-01T00:00:00Z' }),
    call('done.md'),
    call('/work/a.md', { ended_at: '2026-01-02T00:00:00Z' }),
    call(null, { kind: 'tool_call', artifact_refs: ['a.md', 'data.json'] }),
  ]
  // A pull request counts only with an https address, so this one falls back to its branch and is
  // listed as 'fix'.
  const dispatch = { branch: 'fix', pr: { url: 'http://plain', title: 'No' }, changes: [{ path: 'done.md' }] }
  const agent = { ...newThreadAgent('k', 'k'), dispatch: dispatch as unknown as ThreadAgent['dispatch'] }
  // 'notes' has no ending, so its declared type alone makes it a document. A deleted file is never
  // listed.
  const artifacts = [
    { kind: 'file', path: 'notes', content_type: 'text/markdown' },
    { kind: 'file', path: 'gone.md', change: 'deleted' },
  ]
  const turns = new Map([['t', { id: 't', artifacts } as never]])
  const state = stateOf(calls, { agents: new Map([['k', agent]]), turns })
  expect(titles(state)).toEqual(['fix', 'a.md', 'data.json', 'notes'])
  const list = collectConversationArtifacts(state, '/work', null)
  expect(list[1]!.editedAt).toBe('2026-01-02T00:00:00Z')
  // Gives how many items the asked id has added, then the title of the one chosen.
  const shown = (id: string | null) => {
    const asked = withAskedArtifact(list, id, { threadId: 'thr', folder: '/work' })
    return `${asked.length - list.length} ${resolveSelectedArtifact(asked, id, '/work')!.title}`
  }
  // None of these adds anything: the first two are found, one by its id and one by its path within
  // the folder. An unknown id and null both lead to the first of the list.
  expect(['thr:file:data.json', 'thr:file:/work/a.md', 'gone', null].map(shown)).toEqual([
    ...['0 data.json', '0 a.md', '0 fix', '0 fix'],
  ])
  // A command has made it, which no call tells.
  expect(['thr:file:/work/b.csv', 'thr:file:/old/a.md', 'other:file:/work/b.csv'].map(shown)).toEqual([
    ...['1 b.csv', '1 a.md', '0 fix'],
  ])
})

it('lists the pictures that tools have returned, each once', () => {
  const revision = 'a'.repeat(64)
  const id = `art_image_${revision}`
  // Two calls return a picture with the same id, which must make one item.
  const returned = (item: string) => {
    const kept = { id, revision, path: `artifacts/${id}.image`, kind: 'media', source: 'tool_media' }
    const artifacts = [{ ...kept, item_id: item, content_type: 'image/png', size: 9 }]
    return call(null, { id: item, kind: 'tool_call', ...({ artifacts } as object) })
  }
  // The file was written last and still stands first, as pictures come after files.
  const list = collectConversationArtifacts(stateOf([returned('one'), returned('two'), call('a.md')]), null, null)
  expect(list.map(({ id }) => id)).toEqual(['thr:file:a.md', `thr:media:${id}`])
  expect(list[1]!.target).toMatchObject({ thread: 'thr', turn: 't', picture: { id, mime: 'image/png' } })
})

it('makes a document of a plan that has only steps', () => {
  const steps = [{ step: 'Look', status: 'completed' } as const, { step: 'Mend', status: 'pending' } as const]
  // The empty parts must leave no blank lines or headings behind, so the text begins right at the
  // steps.
  const plan = { title: null, objective: null, recommendedApproach: null, steps }
  expect(planMarkdown(plan)).toBe('## Steps\n\n1. [x] Look\n2. [ ] Mend')
})

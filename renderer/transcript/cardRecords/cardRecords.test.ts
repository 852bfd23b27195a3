/*
 * Feeds small hand-made calls, transcript rows and records to the functions that derive cards, an
 * inbox, agent groups and decisions from them, and compares the results. Single calls are tested
 * first, then whole transcripts, where the same card can come from several sources. Secrets,
 * duplicates and order matter throughout, so many inputs hold a token, a twin or an entry that
 * must drop out. Most expectations name only the fields that a case is about.
 */
import { describe, expect, test } from 'vitest'
import type { ApprovalView, TranscriptEntry } from '#renderer/foundation/thread/types.ts'
import type { EngineItem } from '#core/engine/conversation.ts'
import { call, rowOf } from '#renderer/transcript/tools/testing/cards.tsx'
import { collectVuzezCards, vuzezCardOf } from './collect.ts'
import { extractDecisions } from './decisions.ts'
import { buildAttentionInbox } from './inbox.ts'
import { groupAgentsByInitiative } from './initiatives.ts'
import { isSensitivePath, templateShareReport } from './privacy.ts'

/**
 * It has the shape of a GitHub token, so that redaction recognises it. Cards replace it with
 * `[REDACTED]`, the inbox with `[redacted]`.
 */
const token = `ghp_${'a'.repeat(30)}`
/**
 * `more` is spread last and can override the status or summary.
 */
const failed = (summary: string, more: Partial<EngineItem> = {}) => ({ status: 'failed', summary, ...more })
/**
 * The payload travels as JSON in the call's detail, behind a blank that the reader has to
 * tolerate. The tool's name plays no part in these cases.
 */
const asking = (payload: object) => call('any', {}, { detail: ` ${JSON.stringify(payload)}` })
/**
 * Six words when split at white space, as the `#` and `**Plan**` count too. The title loses its
 * asterisks.
 */
const plan = call('write_file', { path: 'docs/Plan.md', content: '# **Plan**\n\nFirst this, then that.' })

describe('the card of a call', () => {
  // The last column holds only the fields that matter to the case; null means that no card may
  // come of it. The same 401 makes a card when an MCP server fails with it, but not when a shell
  // command does. `constructor` is there because a plain object used as a lookup table would find
  // that key by inheritance.
  test.each<[string, EngineItem, object | null]>([
    [
      'a server that wants a sign-in',
      call('mcp__notion__search', {}, failed('401 Unauthorized\nmore')),
      { kind: 'connection_required', connector: 'notion', reason: '401 Unauthorized' },
    ],
    ['a plugin’s server', call('mcp__plugin-3-desk-jira__get', {}, failed('Token expired')), { connector: 'jira' }],
    ['a command that merely prints 401', call('exec_shell', { command: 'curl github' }, failed('401')), null],
    ['a blocked call', call('mcp__notion__x', {}, failed('401', { metadata: { blocked: true } })), null],
    [
      'a pull that failed',
      call('exec_shell', { command: 'git pull' }, failed('', { detail: 'exited with code 128' })),
      { environmentName: '', summary: '', command: 'git pull', exitCode: 128 },
    ],
    [
      'a setup that failed',
      call('x', {}, failed('Pull commands for acme/site failed')),
      { environmentName: 'acme/site' },
    ],
    ['a document', plan, { kind: 'markdown_artifact', title: 'Plan', path: 'docs/Plan.md', wordCount: 6, cut: false }],
    ['a document too short to be one', call('write_file', { path: 'a.md', content: 'x'.repeat(20) }), null],
    ['a document that was only read', call('File', { action: 'read', path: 'a.md', content: 'x'.repeat(30) }), null],
    [
      'a long document says that it is cut',
      asking({ kind: 'markdown_artifact', path: 'a/b.md', content: 'x'.repeat(8001) }),
      { title: 'b.md', cut: true },
    ],
    [
      'a channel by another name',
      asking({ kind: 'channel_status', channel: 'Weixin', target: 'me' }),
      { channel: 'wechat', status: 'connected' },
    ],
    [
      'a check without a summary',
      asking({ vuzez_card: 'environment_preflight', exit_code: '-2' }),
      { environmentName: '', summary: '', exitCode: -2 },
    ],
    ['a check with nothing to say', asking({ kind: 'maintenance_warning' }), null],
    [
      'a secret where the text is cut',
      asking({
        kind: 'specialist_vuzez',
        name: `${'n'.repeat(48)} ${token}`,
        purpose: 'p',
        color: 'pink',
        triggers: [' a ', '', 3],
      }),
      { name: `${'n'.repeat(48)} [REDACTED]`, color: 'scout', suggestedTriggers: ['a'] },
    ],
    ['a kind that every object has', asking({ kind: 'constructor' }), null],
  ])('%s', (_, item, card) => {
    // For null the `&&` passes null itself on, so the result must be exactly null, not undefined.
    expect(vuzezCardOf(item)).toEqual(card && expect.objectContaining(card))
  })

  test('each card shows once, and not again where a row has it', () => {
    const notice = (text: string): TranscriptEntry => ({ kind: 'notice', id: text, tone: 'error', text, time: '' })
    // The copy of `plan` is another object with the same path, so cards must be matched by key,
    // not identity. `notion` comes twice as well: from a failed call and from a notice.
    const transcript = [
      ...[plan, { ...plan }, call('mcp__notion__x', {}, failed('401'))].map(rowOf),
      ...['notion', 'figma'].map((name) => notice(`MCP server ${name} is not connected`)),
    ]
    // `docs/plan.md` differs from the plan's path only in case, and keys are in lower case, so it
    // counts as the same document. The second has neither path nor heading and takes its name as
    // title.
    const turnArtifacts = [
      { path: 'docs/plan.md', content: 'again' },
      { name: 'b.mdx', markdown: 'words' },
    ]
    const names = (onlyUnrendered: boolean) =>
      collectVuzezCards({ transcript, turnArtifacts, onlyUnrendered }).map((card) =>
        'connector' in card ? card.connector : 'title' in card && card.title,
      )
    expect(names(false)).toEqual(['Plan', 'notion', 'figma', 'b.mdx'])
    // The rows of the calls already show Plan and notion. Figma is known only from a notice, and
    // `b.mdx` only from the turn, so these two are left.
    expect(names(true)).toEqual(['figma', 'b.mdx'])
  })
})

test('agents are grouped by the first words of their titles', () => {
  const titles = ['Auth: fix login', 'Go: x', 'Auth: add tests', 'Docs — guide', 'Auth: later']
  // The first agent is ready, the others are starting, and the last hasn't started. Auth therefore
  // has one ready, one running and one that a limit of 0 hides.
  const agents = titles.map((title, at) => ({ title, state: at ? 'starting' : 'ready', started: at < 4 }) as const)
  expect(groupAgentsByInitiative(agents, { limit: 0 })).toMatchObject([
    { initiative: 'Auth', hiddenCount: 1, canCollapse: false, counts: { running: 1, ready: 1 } },
    { initiative: 'Parallel work' },
    { initiative: 'Docs' },
  ])
  const [open] = groupAgentsByInitiative(agents, { limit: 1, expandedGroups: new Set(['Auth']) })
  expect(open).toMatchObject({ hiddenCount: 0, canCollapse: true })
})

test('the inbox has what is open first, each pull request once, and nothing that was put away', () => {
  // It has no id: each use below adds its own.
  const approval = { heading: 'Run?', state: 'waiting', answerable: true, command: `use ${token}` } as ApprovalView
  const items = buildAttentionInbox({
    approvals: [
      ...['a', 'b'].map((id) => ({ ...approval, id })),
      { ...approval, id: 'c', command: null, path: 'a.ts' },
    ],
    questions: [{ id: 'q', title: 'Which?', answered: false, recommendedOption: 'This' }],
    pullRequests: ['p', 'twin'].map((id) => ({ id, title: id, url: 'https://x/1', addressed: true })),
    needs: [{ id: 'n', label: 'Later' }],
    addressedIds: new Set(['approval:a']),
    snoozedIds: new Set(['need:n']),
  })
  // Seven entries go in and five come out: the snoozed need is gone, and the two pull requests
  // share a URL. `approval:a` still waits, but having been put among the addressed ids it sinks
  // below the open ones and can't be approved. Without a command, the path becomes the detail.
  expect(items).toMatchObject([
    { id: 'approval:b', detail: 'use [redacted]', canApprove: true, resolutionText: null },
    { id: 'approval:c', detail: 'a.ts' },
    { id: 'question:q', detail: 'Recommended: This' },
    { id: 'approval:a', canApprove: false },
    { id: 'pr:p' },
  ])
})

describe('decisions in a reply', () => {
  const reply = (text: string): TranscriptEntry => ({ kind: 'reply', id: 'r', text, streaming: false, time: '' })
  const answer = { kind: 'person', id: 'p', text: 'Yes' } as TranscriptEntry

  test.each([
    ['📥 Pick Postgres. It scales better.', ['Pick Postgres. | It scales better.']],
    ['2) 📥 Should we ship on Friday?', ['Should we ship on Friday?']],
    ['- 📥 ~~Old name~~ kept https://x.org/1', ['Old name | kept | https://x.org/1 | true']],
    ['Two calls are yours :\r\n\r\n- One\r\n* Two\r\nThat is all.\r\n- Three', ['One', 'Two']],
    ['- A list\n📥without a space', []],
  ])('%j', (text, expected) => {
    const bullets = extractDecisions([reply(text)]).flatMap((group) => group.bullets)
    // Falsy fields are dropped before joining, so a trailing `true` in an expected text means
    // addressed. Only the struck-through title has it.
    const short = bullets.map(({ title, recommendation, url, addressed }) => [title, recommendation, url, addressed])
    expect(short.map((fields) => fields.filter(Boolean).join(' | '))).toEqual(expected)
  })

  test('they are addressed by a later message, or one by one', () => {
    const asked = reply('📥 One\n📥 Two')
    const addressed = (rows: TranscriptEntry[], ids: string[] = []) =>
      extractDecisions(rows, new Set(ids)).flatMap((group) => [
        ...group.bullets.map((one) => one.addressed),
        group.allAddressed,
      ])
    // The answer comes before the question here and so settles nothing. Ids count bullets from 0:
    // `r:1` is the second one, and the group stays open because the first is.
    expect(addressed([answer, asked], ['question:decision:r:1'])).toEqual([false, true, false])
    expect(addressed([asked, answer])).toEqual([true, true, true])
  })
})

test('paths that may hold keys', () => {
  const sensitive = ['config/.env.local', 'keys\\Server.PEM', './', '', 'a/.ssh/config', 'prod.env', 'secrets/']
  // Filtering for the wrong ones makes a failure name the paths. An empty path and `./` count as
  // sensitive too.
  expect(sensitive.filter((path) => !isSensitivePath(path))).toEqual([])
  expect(['src/env.txt', '.gitignore', 'monkey', '.envrc'].filter(isSensitivePath)).toEqual([])
})

test('sharing a template says what stays behind', () => {
  // `tokens` is reported although its list is empty, and `color` is included although the input
  // has none.
  expect(templateShareReport({ name: 'Scout', tokens: [], purpose: token, memory: 'x', createdAt: 'once' })).toEqual({
    strippedKeys: ['tokens', 'memory', 'createdAt'],
    redactedSecrets: true,
    includedFields: ['name', 'purpose', 'color'],
  })
})

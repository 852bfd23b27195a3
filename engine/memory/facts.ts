/** What is remembered from one conversation to the next, as the store has it. */
import { randomUUID } from 'node:crypto'
import { redactCredentials } from '#core/secrets/credentials.ts'
import { readKept } from '#engine/store/kept.ts'
import type { Sql } from '#engine/store/sql.ts'

export interface Fact {
  id: string
  revision: number
  /** A candidate waits until the person agrees. What was forgotten has no words any more. */
  status: 'candidate' | 'active' | 'forgotten'
  /** What it is about, see `projectOf`; null: the person. */
  project: string | null
  /** The folder, as people know it. */
  folder: string | null
  text: string
  /** Who has said so. */
  by: 'user' | 'agent'
  /** The conversation that it comes from, if it comes from one. */
  origin: string | null
  /** It is there to take the place of this one. */
  replaces: string | null
  /** In seconds. */
  created: number
  updated: number
}

type Kept = Omit<Fact, 'id' | 'revision' | 'status' | 'project'>
type Row = Pick<Fact, 'id' | 'revision' | 'status' | 'project'> & { json: string }

const columns = 'id, revision, status, project, json'

function read({ json, ...row }: Row): Fact[] {
  const kept = readKept<Kept>(json)
  return kept ? [{ ...kept, ...row }] : []
}

/** Those about the person and about this project, newest first. Nobody hears of candidates but the person. */
export const factsAbout = (sql: Sql, project: string | null): Fact[] =>
  sql
    .all<Row>(
      `select ${columns} from facts where status <> 'forgotten' and (project is null or project = ?) order by n desc`,
      project,
    )
    .flatMap(read)

export const loadFact = (sql: Sql, id: string): Fact | null =>
  sql.all<Row>(`select ${columns} from facts where id = ?`, id).flatMap(read)[0] ?? null

/** What nobody but the agent wanted: it was forgotten as a candidate. */
const hasNeverCounted = ({ by, revision }: Fact) => by === 'agent' && revision === 2

/** Whether anything that counts has changed since a moment, but for what this conversation has remembered itself. */
export const hasChanged = (sql: Sql, project: string | null, since: number, thread: string): boolean =>
  sql
    .all<Row>(`select ${columns} from facts where status <> 'candidate' and (project is null or project = ?)`, project)
    .flatMap(read)
    .filter(({ updated }) => updated >= seconds(since))
    .some((fact) => (fact.status === 'active' ? fact.origin !== thread : !hasNeverCounted(fact)))

/** These, and what they are there to take the place of. */
export function factsWith(sql: Sql, ids: readonly string[]): Fact[] {
  const load = (id: string | null) => (id === null ? null : loadFact(sql, id)) ?? []
  return ids
    .flatMap(load)
    .flatMap((fact) => [fact, ...[load(fact.replaces)].flat()])
    .filter(({ status }) => status !== 'forgotten')
}

/** Whether this very request was done before. */
export const isDone = (sql: Sql, key: string) => sql.get('select 1 from facts where key = ?', key) !== undefined

export const lastChange = (sql: Sql): number =>
  sql.get<{ changed: number | null }>('select max(changed) as changed from facts')?.changed ?? 0

function save(sql: Sql, { id, revision, status, project, ...kept }: Fact, key: string | null = null) {
  sql.run(
    `insert into facts (id, revision, status, project, key, json, changed)
     values (?, ?, ?, ?, ?, ?, (select coalesce(max(changed), 0) + 1 from facts))
     on conflict (id) do update set revision = excluded.revision, status = excluded.status, key = excluded.key,
     json = excluded.json, changed = excluded.changed`,
    ...[id, revision, status, project, key, JSON.stringify(kept satisfies Kept)],
  )
}

/** What nobody sees could say something else than what the person agrees to. Joiners belong to letters and to emoji. */
const unseen = /(?![\u200c\u200d])[\p{Cf}\p{Co}]/gu

/** As it may be kept: without keys and passwords. */
export const cleaned = (text: string) =>
  redactCredentials(
    text
      .replace(unseen, '')
      .replace(/\s*[\n\u2028\u2029]\s*/g, '\n')
      .replace(/(?!\n)\p{Cc}/gu, ' '),
  ).trim()

export interface NewFact extends Pick<Fact, 'project' | 'folder' | 'text' | 'by' | 'origin' | 'replaces'> {
  status: 'candidate' | 'active'
  /** In milliseconds. */
  at: number
  key?: string
}

/** Keeps a text that is `cleaned`, unless it stands there already. */
export function addFact(sql: Sql, { at, key, ...fact }: NewFact): { fact: Fact; isNew: boolean } {
  const known = factsAbout(sql, fact.project).find(
    ({ project, text }) => project === fact.project && text === fact.text,
  )
  if (known && (known.status === 'active' || fact.status === 'candidate')) return { fact: known, isNew: false }
  const now = seconds(at)
  const made: Fact = known
    ? { ...known, ...fact, revision: known.revision + 1, updated: now }
    : { ...fact, id: `fact_${randomUUID().replaceAll('-', '')}`, revision: 1, created: now, updated: now }
  if (made.status === 'active') takePlace(sql, made, at)
  save(sql, made, key)
  return { fact: made, isNew: true }
}

/** What it is there for is forgotten. */
function takePlace(sql: Sql, { replaces }: Fact, at: number) {
  const old = replaces === null ? null : loadFact(sql, replaces)
  if (old && old.status !== 'forgotten') forgetFact(sql, old, at)
}

export function agreeTo(sql: Sql, fact: Fact, at: number): Fact {
  takePlace(sql, fact, at)
  return change(sql, { ...fact, status: 'active' }, at)
}

export const forgetFact = (sql: Sql, fact: Fact, at: number): Fact =>
  change(sql, { ...fact, status: 'forgotten', text: '', replaces: null }, at)

/** What the person has written: no conversation has these words from itself. What was forgotten is there again. */
export function rewriteFact(sql: Sql, fact: Fact, { text, at, key }: { text: string; at: number; key: string }): Fact {
  const by = fact.status === 'forgotten' ? fact.by : 'user'
  return change(sql, { ...fact, status: 'active', text, by, origin: null }, at, key)
}

function change(sql: Sql, fact: Fact, at: number, key?: string): Fact {
  const changed = { ...fact, revision: fact.revision + 1, updated: seconds(at) }
  save(sql, changed, key)
  return changed
}

const seconds = (ms: number) => Math.floor(ms / 1000)

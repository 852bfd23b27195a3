/**
 * Connectors that other programs on this computer have. Their files are read each time, and never changed. What the person
 * takes over is exactly what they saw, and it is switched off until they switch it on.
 *
 *   places.ts       where the files lie          candidates.ts, shapes.ts   what is in them
 *   placing.ts      what the Engine has already  judge.ts, judge*.ts        what can be taken over
 */
import { createHash } from 'node:crypto'
import { lstat } from 'node:fs/promises'
import type { ExternalSetupsAnswer, ExternalSetupsCommand, SetupSourceView } from '#core/records/connectors.ts'
import type { Shell } from '#desktop/shell.ts'
import { type EngineCalls, serversPath } from '#main/connectors/engineCalls.ts'
import { readOrdinary } from '#main/files/ordinary.ts'
import type { Environment } from '#main/run/run.ts'
import type { WindowContext } from '#main/windows/context.ts'
import { parseSetupCandidates } from './candidates.ts'
import { deduplicatePlaces, known, normalizeSetupPath, type SetupPlace } from './places.ts'
import { type EngineServers, type PlacedServer, placeSetupServers, readEngineMcpServers } from './placing.ts'

/**
 * `system` and `environment` are handed in, not read from the process, so that a test can fix
 * them.
 */
export interface SetupsNeeds extends EngineCalls {
  shell: Pick<Shell, 'dialogs'>
  uuid(): string
  environment: Environment
  /** The person's home folder. */
  home: string
  system: NodeJS.Platform
  logError(context: string, error: unknown): void
}

/**
 * `view` is what answers carry to the caller. `servers` holds the same connectors together with
 * their candidate bodies; `addSetupServer` needs those, and no answer includes them.
 */
interface ReadPlace {
  view: SetupSourceView
  servers: PlacedServer[]
}

export type Setups = ReturnType<typeof createSetups>

const largestFile = 4 * 1024 * 1024
const mostChosen = 16
/**
 * Fills the hash of a view whose file gave no content. Such a view has no servers, so nothing can
 * be added from it.
 */
const notRead = '0'.repeat(64)

export function createSetups(needs: SetupsNeeds) {
  const { shell, uuid, environment, home, system, askEngine, logError } = needs
  // Shared by the windows that these functions serve, and held only in memory: after a restart an
  // old `file:` id is unknown, and adding from it answers `changed`.
  let chosen: SetupPlace[] = []

  const contextOf = ({ folder }: WindowContext) => ({ home, folder, system, environment })

  // Null means that the place isn't listed. A file that can't be parsed is listed as `invalid`
  // wherever it lies, but one that is unreadable, too large or without connectors is listed only
  // if the person chose it.
  async function readSetupPlace(
    window: WindowContext,
    place: SetupPlace,
    engine: EngineServers | null,
    /** Whoever names a file is told what is wrong with it. */
    isChosen = place.scope === 'file',
  ): Promise<ReadPlace | null> {
    const file = await readSetupFile(place.path)
    if (file === 'absent') return null
    const { id, app, scope, path } = place
    const view = (problem: SetupSourceView['problem'], hash: string, servers: PlacedServer[] = []): ReadPlace => ({
      view: { id, app, scope, path, hash, problem, servers: servers.map((one) => one.view) },
      servers,
    })
    if (typeof file === 'string') return isChosen ? view(file, notRead) : null
    const candidates = parseSetupCandidates(place, file.text, contextOf(window))
    if (!candidates) return view('invalid', file.hash)
    if (candidates.length === 0 && !isChosen) return null
    // One ending is cut from the id: `abc-project` becomes `abc`, while `abc-project-jsonc`
    // becomes `abc-project`.
    return view(null, file.hash, placeSetupServers(candidates, id.replace(/-(project|jsonc)$/, ''), engine))
  }

  async function scanSetups(window: WindowContext): Promise<ExternalSetupsAnswer> {
    // Read once before the places, so that all of them are compared with the same list. Without an
    // answer the sources are still listed, with `engine` false.
    const engine = await readEngineMcpServers(window, needs)
    const places = deduplicatePlaces([...known(contextOf(window)), ...chosen], system)
    const read = await Promise.all(places.map((place) => readSetupPlace(window, place, engine)))
    return { ok: true, engine: engine !== null, sources: read.flatMap((one) => one?.view ?? []) }
  }

  /** A file that is known already stays what it is. */
  function placeAt(window: WindowContext, path: string): SetupPlace {
    const normal = normalizeSetupPath(path, system)
    const all = [...known(contextOf(window)), ...chosen]
    const found = all.find((place) => normalizeSetupPath(place.path, system) === normal)
    // Choosing a file again returns the same id, so a list that the page already shows stays
    // usable and none of the 16 slots is spent.
    if (found) return found
    const place: SetupPlace = { id: `file:${uuid()}`, app: '', scope: 'file', path, format: null }
    // A seventeenth file pushes out the oldest, whose id `addSetupServer` then no longer finds.
    chosen = [...chosen, place].slice(-mostChosen)
    return place
  }

  async function chooseSetupFile(window: WindowContext): Promise<ExternalSetupsAnswer> {
    const kinds = [{ name: 'MCP configuration', extensions: ['json', 'jsonc', 'toml'] }]
    const path = window.window.closed ? null : await shell.dialogs.chooseFile(window.window, { hidden: true, kinds })
    // The window may have closed while the dialog was open, so it is checked a second time.
    if (!path || window.window.closed) return { ok: false, problem: 'cancelled' }
    // `placeAt` runs before the file is read, so a new file is remembered even when it has a
    // problem, and later scans report that too.
    const read = await readSetupPlace(window, placeAt(window, path), await readEngineMcpServers(window, needs), true)
    return { ok: true, engine: Boolean(window.engine?.connection()), sources: read ? [read.view] : [] }
  }

  async function addSetupServer(
    window: WindowContext,
    { source, name, hash }: Extract<ExternalSetupsCommand, { command: 'add' }>,
  ): Promise<ExternalSetupsAnswer> {
    // The caller gives only an id, and the path comes from our own lists, so a command can't have
    // some other file read.
    const place = [...chosen, ...known(contextOf(window))].find(({ id }) => id === source)
    if (!place) return { ok: false, problem: 'changed' }
    const engine = await readEngineMcpServers(window, needs)
    if (!engine) return { ok: false, problem: 'engine' }
    const read = await readSetupPlace(window, place, engine)
    // The file was just read again. If a single byte differs from what the person saw, the hash
    // differs and the answer is `changed`, so that they look again first.
    const found = read?.view.hash === hash ? read.servers.find(({ view }) => view.name === name) : null
    if (!found) return { ok: false, problem: 'changed' }
    const { presentAs, saveAs, state, notes } = found.view
    if (state === 'present') return { ok: false, problem: 'conflict', detail: presentAs! }
    if (saveAs === null || !found.candidate.body) return { ok: false, problem: 'refused' }

    // `name` comes last to replace a name in the body.
    const body = { ...found.candidate.body, name: saveAs }
    // The revision belongs to the list against which the connector was judged, so that the Engine
    // can refuse if its list has changed since. A failed call is logged and leaves `answer`
    // undefined.
    const answer = await askEngine(window, 'POST', serversPath, { body, revision: engine.revision }).catch((error) =>
      logError('external setups', error),
    )
    if (!answer) return { ok: false, problem: 'engine' }
    if (answer.status === 409 || answer.status === 412) return { ok: false, problem: 'conflict' }
    const said = (answer.body ?? {}) as { name?: unknown; enabled?: unknown; error?: { message?: unknown } }
    // A success status isn't enough: the Engine has to confirm both the name and that the
    // connector is off. An answer without `enabled` ends as `not_saved`.
    if (answer.ok && said.name === saveAs && said.enabled === false) {
      return { ok: true, added: { name, savedAs: saveAs, notes } }
    }
    const why = String(said.error?.message ?? '')
      .split('\n')[0]!
      .slice(0, 200)
    return { ok: false, problem: 'not_saved', ...(why && { detail: why }) }
  }

  return {
    async externalSetups(window: WindowContext, command: ExternalSetupsCommand): Promise<ExternalSetupsAnswer> {
      switch (command.command) {
        case 'scan':
          return scanSetups(window)
        case 'choose':
          return chooseSetupFile(window)
        case 'add':
          return addSetupServer(window, command)
      }
    },
  }
}

async function readSetupFile(path: string) {
  try {
    // `lstat` looks at the link itself, where `stat` would describe the file behind it and the
    // next check would never apply.
    const found = await lstat(path)
    if (found.isSymbolicLink()) return 'unreadable'
    if (!found.isFile()) return 'absent'
    if (found.size > largestFile) return 'too_large'
    // Limit and link rule are given again, because the file can be replaced or grow after `lstat`.
    const bytes = await readOrdinary(path, largestFile, { followsLinks: false })
    // The hash is taken from the bytes, as decoding replaces invalid ones and could make two
    // different files look equal.
    return { hash: createHash('sha256').update(bytes).digest('hex'), text: bytes.toString('utf8') }
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ENOENT' ? 'absent' : 'unreadable'
  }
}

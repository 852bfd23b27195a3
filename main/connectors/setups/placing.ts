/** Where other programs' connectors fit beside those that the Engine has already. */
import { connectorLines } from '#core/engine/connectors.ts'
import type { SetupServerView } from '#core/records/connectors.ts'
import { type EngineCalls, serverPath, serversPath } from '#main/connectors/engineCalls.ts'
import type { WindowContext } from '#main/windows/context.ts'
import { type SetupCandidate, safeServerName } from './judge.ts'
import { addressFingerprint } from './judgeAddress.ts'
import { commandFingerprint } from './judgeCommand.ts'

export interface EngineServers {
  revision: string
  names: ReadonlySet<string>
  /** Their names by where they lead. */
  byTarget: ReadonlyMap<string, string>
}

export interface PlacedServer {
  candidate: SetupCandidate
  view: SetupServerView
}

/**
 * Each command costs a call of its own. Those past this number aren't recognised as present,
 * though their names still count as taken.
 */
const mostCommands = 64

/** Null when the Engine can't say. */
export async function readEngineMcpServers(
  window: WindowContext,
  { callEngineJson }: Pick<EngineCalls, 'callEngineJson'>,
): Promise<EngineServers | null> {
  // A failed call becomes null, which the check of the answer turns down like any other wrong
  // shape.
  const list = await callEngineJson(window, 'GET', serversPath).catch(() => null)
  const read = connectorLines[`GET ${serversPath}`].answer.safeParse(list)
  if (!read.success) return null
  const { revision, servers } = read.data
  const byTarget = new Map<string, string>()
  // Of two servers with the same address, the later name stands.
  for (const { name, url } of servers) if (url) byTarget.set(addressFingerprint(url), name)
  const commands = servers.filter(({ command }) => command).slice(0, mostCommands)
  // All calls run at once. Each catches its own failure, as a single rejection would otherwise
  // lose the whole answer.
  const details = commands.map(({ name }) => callEngineJson(window, 'GET', serverPath(name)).catch(() => null))
  for (const detail of await Promise.all(details)) {
    const { data } = connectorLines[`GET ${serversPath}/{name}`].answer.safeParse(detail)
    // The fingerprint needs the arguments, which come from the details. A server whose details
    // failed is skipped.
    if (data?.command) byTarget.set(commandFingerprint(data.command, data.args), data.name)
  }
  return { revision, names: new Set(servers.map(({ name }) => name)), byTarget }
}

/** `app` tells names apart that are taken. */
export function placeSetupServers(
  candidates: readonly SetupCandidate[],
  app: string,
  known: EngineServers | null,
): PlacedServer[] {
  // A copy, since names are added to it below. When the Engine couldn't say, it starts empty.
  const taken = new Set(known?.names)
  return candidates.map((candidate) => {
    const { name, kind, target, fingerprint, notes } = candidate
    // Found by where it leads, so one that the Engine has under another name counts as present.
    const presentAs = (fingerprint && known?.byTarget.get(fingerprint)) || null
    let { saveAs } = candidate
    // With `db` taken, one from cursor becomes 'db-cursor', and the note then names that instead
    // of any earlier new name. One that is present needs no free name.
    if (saveAs !== null && presentAs === null && taken.has(saveAs)) {
      saveAs = uniqueServerName(saveAs, app, taken)
      if (saveAs === null) notes.add('invalid_name')
      else notes.set('renamed', saveAs)
    }
    // Asked after the renaming, which can itself add a note that blocks. Blocking goes before
    // being present, and being present before anything left to do.
    const state = notes.has('blocks')
      ? 'unsupported'
      : presentAs
        ? 'present'
        : notes.has('demands')
          ? 'attention'
          : 'ready'
    if (state === 'unsupported') saveAs = null
    // Keeps the next candidates off this name. Those that are unsupported or present reserve none.
    if (saveAs !== null && presentAs === null) taken.add(saveAs)
    // The final name is in the view alone: the candidate's own `saveAs` and body still have the
    // earlier one.
    return { candidate, view: { name, saveAs, kind, target, state, presentAs, notes: notes.list() } }
  })
}

function uniqueServerName(name: string, app: string, taken: ReadonlySet<string>): string | null {
  const numbers = [2, 3, 4, 5, 6, 7, 8, 9]
  // Tries 'db-cursor', then 'db-cursor-2' up to 'db-cursor-9'. If all are taken the result is
  // null, and the caller blocks the connector.
  const others = [`${name}-${app}`, ...numbers.map((number) => `${name.slice(0, 56)}-${app}-${number}`)]
  return others.map(safeServerName).find((other) => other !== null && !taken.has(other)) ?? null
}

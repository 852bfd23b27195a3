/*
 * Lets a person paste a setup, shows the servers read from it, and adds them one by one, each
 * turned off. The panel keeps the text, the rows read from it, the names already added and the one
 * being added. Reading happens only on preview and sends nothing; a server is sent only when its
 * own button is pressed. `addTurnedOff` then checks for a taken name, saves, and compares the
 * answer before the row is shown as added. While one is being added, the text field and the
 * buttons are disabled.
 */
import { type ReactNode, type Ref, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { isRecord } from '#core/records/open.ts'
import { addMcpServer, listMcpServers } from '#renderer/apps/connectors/requests.ts'
import styles from '#renderer/customize/connectors/external/import.module.css'
import { isDone } from '#renderer/foundation/failure/failure.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { TextArea } from '#renderer/kit/field/TextArea.tsx'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { handsFocusWithin } from '#renderer/shell/pieces/settings/handFocus.ts'
import { type PortableServerRow, parsePortableMcpConfig } from './parsePortableMcpConfig.ts'

/**
 * Given as `ref` to each add button. That button goes away once its server is added, and the focus
 * would go with it; 'ul' is the range named for handing it on.
 */
const handsFocusToNext = handsFocusWithin('ul')

/**
 * `onChanged` runs after each server that was added, not once at the end.
 */
interface PortableImportPanelProps {
  api: HostApi
  onChanged(): void
  /** What it begins with. */
  given?: string
  ref?: Ref<HTMLTextAreaElement>
}

/** Takes a setup that was written for another program, and shows what it would add before it does. */
export function PortableImportPanel({ api, onChanged, given = '', ref }: PortableImportPanelProps): ReactNode {
  // `given` counts only for the first render. A later change of it doesn't replace what has been
  // typed.
  const [text, setText] = useState(given)
  const [rows, setRows] = useState<readonly PortableServerRow[]>([])
  // Names suffice as keys: they come from the keys of one object, so no two rows share one. Rows
  // without a name can't be added.
  const [added, setAdded] = useState<ReadonlySet<string>>(new Set())
  // The name whose request is under way, or null. One name for the whole panel means that a second
  // adding can't begin meanwhile.
  const [adding, setAdding] = useState<string | null>(null)
  const [problem, setProblem] = useState<TextKey | null>(null)

  // Rows belong to the text they were read from, so any edit removes them until the next preview.
  function write(next: string) {
    setText(next)
    setRows([])
    setProblem(null)
  }

  // Starts afresh: the marks of an earlier preview are dropped, since the same name may now stand
  // for another server.
  function preview() {
    const read = parsePortableMcpConfig(text)
    setRows(read ?? [])
    setAdded(new Set())
    setProblem(read ? null : 'connectors.import.config_invalid')
    // Uses `setText` and not `write`, which would remove the rows just set. A text that couldn't
    // be read stays, so that it can be corrected.
    if (read) setText('')
  }

  // The row's button stops loading before the outcome is shown. After a failure the row keeps its
  // button and can be tried again.
  async function add(name: string, destination: NonNullable<PortableServerRow['destination']>) {
    setAdding(name)
    setProblem(null)
    const failure = await addTurnedOff(api, name, destination)
    setAdding(null)
    setProblem(failure)
    if (failure) return
    // Built from the current set and as a new one, because React ignores a state that is the same
    // object.
    setAdded((now) => new Set([...now, name]))
    onChanged()
  }

  return (
    <section className={styles.section}>
      <TextArea
        ref={ref}
        mono
        rows={3}
        label={translate('connectors.import.json_title')}
        description={translate('connectors.import.config_hint')}
        autoCapitalize="off"
        autoComplete="off"
        spellCheck={false}
        disabled={adding !== null}
        value={text}
        onValueChange={write}
      />
      <Button
        className={styles.preview}
        focusableWhenDisabled
        disabled={!text.trim() || adding !== null}
        onClick={preview}
      >
        {translate('artifacts.kind.preview')}
      </Button>
      {rows.length > 0 && (
        <ul className={styles.servers}>
          {rows.map((row, at) => (
            <PortableRow
              // biome-ignore lint/suspicious/noArrayIndexKey: several may have no name, and none moves
              key={at}
              row={row}
              isAdded={row.name !== null && added.has(row.name)}
              isBusy={adding !== null}
              isAdding={adding !== null && adding === row.name}
              onAdd={add}
            />
          ))}
        </ul>
      )}
      {problem && (
        <p role="alert" className={styles.problem}>
          {translate(problem)}
        </p>
      )}
    </section>
  )
}

/**
 * Answers null on success, otherwise the key of the text to show.
 */
async function addTurnedOff(
  api: HostApi,
  name: string,
  destination: NonNullable<PortableServerRow['destination']>,
): Promise<TextKey | null> {
  // Read anew for each server, because saving needs the current revision and each adding may have
  // changed it.
  const list = await listMcpServers(api)
  if (list?.servers.some((server) => server.name === name)) return 'connectors.import.conflict'
  // `name` and `enabled` come after the spread, so nothing in `destination` can override them.
  // Without a list nothing is sent, and the result is 'connectors.not_saved'.
  const answer = list && (await addMcpServer(api, list.revision, { ...destination, name, enabled: false }))
  if (answer?.status === 409) return 'connectors.import.conflict'
  const body = answer && isDone(answer) && isRecord(answer.body) ? answer.body : {}
  // A finished request isn't enough: the answer has to name this server and say that it is turned
  // off.
  return body.name === name && body.enabled === false ? null : 'connectors.not_saved'
}

/**
 * `isBusy` disables the button of every row, while `isAdding` shows loading only on the one
 * concerned.
 */
interface PortableRowProps {
  row: PortableServerRow
  isAdded: boolean
  isBusy: boolean
  isAdding: boolean
  onAdd(name: string, destination: NonNullable<PortableServerRow['destination']>): unknown
}

/**
 * A button appears only if there is both a name and a destination. Otherwise the row just explains
 * itself.
 */
function PortableRow({ row, isAdded, isBusy, isAdding, onAdd }: PortableRowProps) {
  const { name, destination, credentialSetup } = row
  // Shown only when there is no destination. Credentials go before the general reason, as they
  // tell the person more.
  const why = credentialSetup ? 'connectors.import.json_credentials' : 'connectors.import.json_unsupported'
  return (
    <li>
      <div className={styles.words}>
        <b>{name ?? translate('connectors.import.refused')}</b>
        {destination ? (
          <code>
            {'url' in destination ? destination.url : JSON.stringify([destination.command, ...destination.args])}
          </code>
        ) : (
          <small>{translate(why)}</small>
        )}
        {destination?.enabled_tools && (
          <small>
            {translate('common.pair', { a: translate('connectors.tools'), b: destination.enabled_tools.join(', ') })}
          </small>
        )}
      </div>
      {isAdded ? (
        <span role="status">{translate('connectors.import.added')}</span>
      ) : (
        name !== null &&
        destination && (
          <Button
            ref={handsFocusToNext}
            data-size="compact"
            aria-label={`${translate('connectors.import.add')}: ${name}`}
            loading={isAdding}
            disabled={isBusy}
            onClick={() => onAdd(name, destination)}
          >
            {translate('connectors.import.add')}
          </Button>
        )
      )}
    </li>
  )
}

/** The variables of a command, or the headers for an address. */
import { type ReactNode, useId, useLayoutEffect, useRef } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import fields from '#renderer/kit/field/fields.module.css'
import { CloseIcon, PlusIcon } from '#renderer/kit/icons/icons.ts'
import { isPendingPair, newPairRow, type PairKind, type PairRow, pairLabel } from './pairs.ts'
import { SecretInput } from './SecretInput.tsx'
import styles from './settings.module.css'

/**
 * Text keys for each kind of pair. `as const` keeps them literal, so `translate` can check them.
 */
const words = {
  env: {
    title: 'connectors.config.env',
    line: 'connectors.env.line',
    name: 'connectors.env.name',
    value: 'connectors.env.value_for',
    add: 'connectors.env.add',
  },
  header: {
    title: 'connectors.config.headers',
    line: 'connectors.headers.line',
    name: 'connectors.headers.name',
    value: 'connectors.headers.variable_for',
    add: 'connectors.headers.add',
  },
} as const

interface PairRowsEditorProps {
  rows: readonly PairRow[]
  /**
   * Gets a whole new array each time; the rows that were passed in aren't changed.
   */
  onChange(rows: PairRow[]): void
  kind: PairKind
  /** The key of the row that something is wrong with. */
  invalid: number | undefined
  /** The id of the text that says what. */
  describedBy: string
}

export function PairRowsEditor({ rows, onChange, kind, invalid, describedBy }: PairRowsEditorProps): ReactNode {
  const { title, line, add } = words[kind]
  const lineId = useId()
  const list = useRef<HTMLFieldSetElement>(null)
  /** What takes the focus once the rows are drawn. */
  const next = useRef<string | null>(null)
  // Has no dependency list, so it runs after each render. A handler sets `next` before it calls
  // `onChange`, and the element it names may exist only once the parent has passed the new rows
  // back. Clearing `next` keeps later renders from taking the focus again.
  useLayoutEffect(() => {
    if (next.current) list.current?.querySelector<HTMLElement>(next.current)?.focus()
    next.current = null
  })

  function append() {
    const row = newPairRow()
    // The key is known before the row is drawn, so the selector can already point at its first
    // input, the name.
    next.current = `[data-pair="${row.key}"] input`
    onChange([...rows, row])
  }

  function remove(row: PairRow) {
    const at = rows.indexOf(row)
    // The row below takes the focus, else the one above: of A, B and C, removing B goes to C and
    // removing C goes to B. With no row left it goes to the add button, so the focus isn't lost
    // with the removed element.
    const neighbour = rows[at + 1] ?? rows[at - 1]
    next.current = neighbour ? `[data-pair="${neighbour.key}"] :is(input, button)` : '[data-pair-add]'
    onChange(rows.filter((one) => one !== row))
  }

  function change(row: PairRow, changes: Partial<PairRow>) {
    // The value field is drawn only while `replacing` is set, so it can't be focused until the
    // next render. When the saved value is kept after all, the focus stays where it is.
    if (changes.replacing) next.current = `[data-pair="${row.key}"] input`
    // Rows are matched by identity, not by name, as two rows may share a name while they are
    // typed. `row` must therefore come from the current `rows`.
    onChange(rows.map((one) => (one === row ? { ...row, ...changes } : one)))
  }

  return (
    <fieldset ref={list} className={styles.pairs} aria-describedby={lineId}>
      <legend className={fields.label}>{translate(title)}</legend>
      <p id={lineId} className={fields.description}>
        {translate(line)}
      </p>
      {rows.map((row) => (
        <Pair
          key={row.key}
          {...{ row, kind }}
          describedBy={row.key === invalid ? describedBy : undefined}
          onChange={(changes) => change(row, changes)}
          onRemove={() => remove(row)}
        />
      ))}
      <Button variant="ghost" icon={<PlusIcon size={14} />} data-pair-add="" className={styles.add} onClick={append}>
        {translate(add)}
      </Button>
    </fieldset>
  )
}

interface PairProps {
  row: PairRow
  kind: PairKind
  /** Something is wrong with it. */
  describedBy: string | undefined
  onChange(changes: Partial<PairRow>): void
  onRemove(): void
}

/**
 * Names and values are taken literally, so the browser shouldn't complete, capitalise or
 * spell-check them.
 */
const plain = { autoComplete: 'off', autoCapitalize: 'off', spellCheck: false }

function Pair({ row, kind, describedBy, onChange, onRemove }: PairProps) {
  const { name, value, saved, replacing } = row
  // Falls back to the general word for a name while the name is blank, so the buttons and the
  // value field still have a label.
  const label = pairLabel(row, kind)
  const isPending = isPendingPair(row)
  // Who has only begun a row hasn't made a mistake yet.
  const isWrong = !!describedBy && (!isPending || value !== '')
  // `aria-describedby` is set even on a row that is only begun, while `aria-invalid` waits for
  // `isWrong`. A new row with an empty value is thus linked to the text without being marked.
  const told = { ...plain, 'aria-describedby': describedBy, 'aria-invalid': isWrong || undefined }
  const valueProps = { ...told, value, 'aria-label': translate(words[kind].value, { name: label }) }
  const mono = joinClasses(fields.box, styles.mono)
  const toggle = translate(replacing ? 'connectors.env.keep' : 'connectors.env.replace')
  return (
    <div className={styles.pair} data-pair={row.key} data-invalid={isWrong ? '' : undefined}>
      {saved ? (
        <code className="cut">{name}</code>
      ) : (
        <input
          {...told}
          className={mono}
          aria-label={translate(words[kind].name)}
          placeholder={translate(words[kind].name)}
          value={name}
          onChange={({ target }) => onChange({ name: target.value })}
        />
      )}
      {!isPending && <span className={styles.saved}>{translate('connectors.env.saved')}</span>}
      {isPending && kind === 'env' && (
        <SecretInput {...valueProps} onValueChange={(text) => onChange({ value: text })} />
      )}
      {isPending && kind === 'header' && (
        <input {...valueProps} className={mono} onChange={({ target }) => onChange({ value: target.value })} />
      )}
      <span className={styles.pairActions}>
        {saved && (
          <Button
            variant="ghost"
            data-size="compact"
            aria-label={`${toggle}: ${label}`}
            onClick={() => onChange({ replacing: !replacing, value: '' })}
          >
            {toggle}
          </Button>
        )}
        <IconButton
          label={translate('connectors.env.remove', { name: label })}
          icon={<CloseIcon size={14} />}
          onClick={onRemove}
        />
      </span>
    </div>
  )
}

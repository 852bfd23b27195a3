/*
 * Lists an environment's variables, the saved ones merged with what the form has changed, and lets
 * one row at a time be opened to write a value. Nothing is sent from here: each kept or removed
 * variable goes up through `onChange` as a new pair of `set` and `clear`, and the rows are worked
 * out again from that pair. Typed text lives in the open row until Enter, its save button or
 * leaving the form's pane keeps it. `open` decides which row that is, and closing a row also
 * decides where the focus goes.
 */
import { type ReactNode, useRef, useState } from 'react'
import type { CloudEnvironment } from '#renderer/foundation/cloud/environmentRecords.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { Switch } from '#renderer/kit/choice/Switch.tsx'
import { Input } from '#renderer/kit/field/Input.tsx'
import fields from '#renderer/kit/field/fields.module.css'
import { CloseIcon } from '#renderer/kit/icons/icons.ts'
import { FormBlock, Hint } from '#renderer/places/environments/sheet/FormBlock.tsx'
import {
  asVariableName,
  type Form,
  isVariableName,
  type VariableRow,
  variableRows,
  withoutVariable,
  withVariable,
} from './form.ts'
import { rowKeys } from './rowKeys.ts'
import { useOpenRow } from './useOpenRow.ts'
import styles from './variables.module.css'

/**
 * `set` holds new values by name, `clear` the saved names to be dropped. They travel together
 * because keeping a value can take its name out of `clear`.
 */
type Variables = Pick<Form, 'set' | 'clear'>

interface VariablesBlockProps {
  saved: CloudEnvironment['variables']
  form: Variables
  onChange(variables: Variables): void
}

export function VariablesBlock({ saved, form, onChange }: VariablesBlockProps): ReactNode {
  /** The name of one whose value is written anew; true for a new one. */
  const [open, setOpen] = useState<string | true | null>(null)
  // Held here and not in the new row, because the hint under the list depends on it too. So it
  // outlives the row and has to be set again for the next one.
  const [isSecret, setSecret] = useState(true)
  const block = useRef<HTMLDivElement>(null)
  const rows = variableRows(saved, form)

  // Closes the open row and puts the focus back where the keyboard user came from: a name leads to
  // the first button in that variable's row, null to the add button.
  function close(name: string | null) {
    setOpen(null)
    const back = name === null ? '[data-environment-add-var]' : `[data-environment-var="${name}"] button`
    // Neither target is drawn while the row is still open, so the search waits for the next frame.
    // If nothing matches by then, the focus stays as it is.
    requestAnimationFrame(() => block.current?.querySelector<HTMLElement>(back)?.focus())
  }
  // With `hasLeft` the row only closes, since taking the focus back would pull the person away
  // from where they just went. A new variable returns the focus to the add button, a replaced one
  // to its own row.
  function keep(name: string, value: string, secret: boolean, hasLeft: boolean) {
    onChange(withVariable(form, name, { value, secret }))
    if (hasLeft) setOpen(null)
    else close(open === true ? null : name)
  }
  return (
    <FormBlock
      title={translate('environments.variables')}
      line={translate('common.pair', {
        a: translate('environments.values_hidden'),
        b: translate('environments.variables.line'),
      })}
    >
      <div ref={block}>
        <ul className={styles.variables} aria-label={translate('environments.variables')} data-environment-vars="">
          {rows.map((row) => (
            <li key={row.name} data-environment-var={row.name}>
              <code className="cut">{row.name}</code>
              {open === row.name ? (
                <Replace
                  row={row}
                  onKeep={(value, hasLeft) => keep(row.name, value, row.secret, hasLeft)}
                  onClose={() => close(row.name)}
                />
              ) : (
                <>
                  <Value row={row} />
                  <small>
                    {row.secret && translate(row.pending === null ? 'environments.secret' : 'environments.secret_new')}
                  </small>
                  <span className={styles.later}>
                    <Button
                      variant="ghost"
                      data-size="compact"
                      aria-label={translate('common.pair', { a: translate('environments.replace'), b: row.name })}
                      onClick={() => setOpen(row.name)}
                    >
                      {translate('environments.replace')}
                    </Button>
                    <IconButton
                      label={translate('environments.remove', { name: row.name })}
                      icon={<CloseIcon size={14} />}
                      data-size="compact"
                      onClick={() => {
                        // A saved variable with a new value needs two removals: the first drops
                        // only the new value and the row stays, the second puts the name into
                        // `clear` and the row goes.
                        onChange(withoutVariable(form, row.name))
                        // The button that was pressed may vanish with its row, so the focus goes
                        // to the add button.
                        close(null)
                      }}
                    />
                  </span>
                </>
              )}
            </li>
          ))}
        </ul>
        {open === true ? (
          <NewVariable
            isSecret={isSecret}
            onSecret={setSecret}
            isTaken={(name) => rows.some((row) => row.name === name)}
            onKeep={(name, value, hasLeft) => keep(name, value, isSecret, hasLeft)}
            onClose={() => close(null)}
          />
        ) : (
          <Button
            variant="ghost"
            data-size="compact"
            className={styles.add}
            onClick={() => {
              // Each new row begins as a secret, whatever the switch said in the one before.
              setSecret(true)
              setOpen(true)
            }}
            data-environment-add-var=""
          >
            {translate('environments.add_variable')}
          </Button>
        )}
      </div>
      {(rows.some(({ secret }) => secret) || (open === true && isSecret)) && (
        <Hint data-environment-vars-note="">{translate('environments.secret.use')}</Hint>
      )}
    </FormBlock>
  )
}

/**
 * Plain text appears only for a value that was typed here and is no secret. A saved value has
 * `pending` null, so it shows dots even when it isn't secret. The run of dots is fixed and tells
 * nothing of the length, and the label is read out in its place.
 */
const Value = ({ row: { pending, secret } }: { row: VariableRow }) =>
  pending !== null && !secret ? (
    <span className={`cut ${styles.value}`} data-environment-var-value="">
      {pending}
    </span>
  ) : (
    <span
      role="img"
      aria-label={translate('environments.secret_hidden')}
      className={`cut ${styles.value}`}
      data-environment-var-hidden=""
    >
      ••••••••••••
    </span>
  )

interface ReplaceProps {
  row: VariableRow
  /** `hasLeft`: the focus is elsewhere already. */
  onKeep(value: string, hasLeft: boolean): void
  /**
   * Gives up what was typed; nothing reaches the form.
   */
  onClose(): void
}

/**
 * Begins empty, since a row carries no saved value to start from. Whether it is secret is taken
 * over from the row and can't be changed here.
 */
function Replace({ row: { name, secret }, onKeep, onClose }: ReplaceProps) {
  const [value, setValue] = useState('')
  // An empty field keeps nothing, so Enter there leaves the row open. Enter and the button pass no
  // argument, which means the focus is still in the row.
  const keep = (hasLeft = false) => value && onKeep(value, hasLeft)
  // Runs when the focus leaves the whole pane, not just this field, so moving on to Cancel doesn't
  // keep the value first.
  const field = useOpenRow<HTMLInputElement>(() => keep(true))
  return (
    <>
      <Input
        ref={field}
        autoFocus
        className={`${fields.box} ${styles.replace}`}
        type={secret ? 'password' : 'text'}
        autoComplete="off"
        spellCheck={false}
        aria-label={translate('environments.new_value', { name })}
        value={value}
        onValueChange={setValue}
        onKeyDown={rowKeys({ enter: keep, leave: onClose })}
        data-environment-var-replace={name}
      />
      <span className={styles.choice}>
        <Button variant="ghost" data-size="compact" onClick={onClose}>
          {translate('action.cancel')}
        </Button>
        <Button data-size="compact" disabled={!value} onClick={() => keep()}>
          {translate('your_vuzez.name.save')}
        </Button>
      </span>
    </>
  )
}

interface NewVariableProps {
  isSecret: boolean
  onSecret(secret: boolean): void
  /**
   * Asks about the rows as drawn, so a name that was removed in this form counts as free again.
   */
  isTaken(name: string): boolean
  onKeep(name: string, value: string, hasLeft: boolean): void
  onClose(): void
}

/**
 * The name is corrected while it is typed: "my-key" becomes "MY_KEY". A wrong first character
 * isn't repaired: "1key" becomes "1KEY", which can't be kept.
 */
function NewVariable({ isSecret, onSecret, isTaken, onKeep, onClose }: NewVariableProps) {
  const [name, setName] = useState('')
  const [value, setValue] = useState('')
  // A taken name is refused here because `withVariable` would silently replace the value of the
  // one that has it.
  const canKeep = isVariableName(name) && !isTaken(name) && value !== ''
  const keep = (hasLeft = false) => canKeep && onKeep(name, value, hasLeft)
  // The same check serves leaving the form: a half-written row, such as a name without a value, is
  // not kept.
  const row = useOpenRow<HTMLDivElement>(() => keep(true))
  const field = { className: fields.box, autoComplete: 'off', spellCheck: false }
  return (
    <div className={styles.added} ref={row} data-environment-var-new="">
      <Input
        {...field}
        autoFocus
        data-mono=""
        aria-label={translate('environments.variable_name')}
        placeholder={translate('environments.variable_name')}
        value={name}
        onValueChange={(text) => setName(asVariableName(text))}
        onKeyDown={rowKeys({ enter: keep, leave: onClose })}
      />
      <Input
        {...field}
        type={isSecret ? 'password' : 'text'}
        aria-label={translate('environments.variable_value')}
        placeholder={translate('environments.variable_value')}
        value={value}
        onValueChange={setValue}
        onKeyDown={rowKeys({ enter: keep, leave: onClose })}
      />
      {/* biome-ignore lint/a11y/noLabelWithoutControl: the switch is its control */}
      <label className={styles.secret}>
        <Switch checked={isSecret} onCheckedChange={onSecret} aria-label={translate('environments.secret')} />
        {translate('environments.secret')}
      </label>
      <span className={styles.choice}>
        <Button variant="ghost" data-size="compact" onClick={onClose}>
          {translate('action.cancel')}
        </Button>
        <Button data-size="compact" disabled={!canKeep} onClick={() => keep()} data-environment-var-add-save="">
          {translate('your_vuzez.name.save')}
        </Button>
      </span>
    </div>
  )
}

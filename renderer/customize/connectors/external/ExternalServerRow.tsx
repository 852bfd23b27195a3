/*
 * Renders one server found in another program, with its words on the left and what can be done
 * about it beside them. The row holds no state: `step` tells how far the import has come, and the
 * callbacks hand clicks back to the owner. `ExternalServerAction` looks at the step first and at
 * the server's found state only when no later step than adding has been reached. `ImportNotes`
 * shows the host's remarks for which there is a text.
 */
import type { ReactNode } from 'react'
import type { SetupNote, SetupServerView } from '#core/records/connectors.ts'
import { hasTranslation, translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { Chip } from '#renderer/kit/styled/chip/Chip.tsx'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import { handsFocusWithin } from '#renderer/shell/pieces/settings/handFocus.ts'
import styles from './import.module.css'
import { type ExternalImportStep, isRenamed } from './setups.ts'

/**
 * Made once for the module, so the ref is the same function in each render. A new one every time
 * would make React detach and attach it again.
 */
const handsFocusToRow = handsFocusWithin('li')

interface ExternalServerRowProps {
  server: SetupServerView
  step: ExternalImportStep | undefined
  /** Other programs that have the same one. */
  alsoIn: readonly string[]
  /** Something else is being added. */
  isBusy: boolean
  onAdd(): void
  onCheck(savedAs: string): void
  onOpen(savedAs: string): void
}

export function ExternalServerRow(props: ExternalServerRowProps): ReactNode {
  const { server, alsoIn } = props
  // `isRenamed` holds only when `saveAs` isn't null, which the `saveAs!` below relies on.
  const { name, kind, target, saveAs, notes } = server
  return (
    <li data-setup={name}>
      <div className={styles.words}>
        <span className={styles.name}>
          <b className="cut">{name}</b>
          {kind && <Chip>{translate(`customize.polish.import_kind_${kind}`)}</Chip>}
          {isRenamed(server) && (
            <Chip tone="accent">{translate('customize.polish.import_conflict_rename', { name: saveAs! })}</Chip>
          )}
        </span>
        {target && <code>{target}</code>}
        {alsoIn.length > 0 && (
          <small>{translate('customize.polish.import_duplicate_source', { sources: alsoIn.join(', ') })}</small>
        )}
        <ImportNotes notes={notes} />
      </div>
      <div className={styles.deed}>
        <ExternalServerAction {...props} />
      </div>
    </li>
  )
}

const MOST_DETAILS = 4

function ImportNotes({ notes }: { notes: readonly SetupNote[] }) {
  return notes.map(({ code, detail }) => {
    // The key is built from the host's code, so it may have no text. Such a note is dropped
    // instead of showing a raw key.
    const key = `connectors.import.note.${code}`
    // That it gets another name stands beside its name. And a newer host may know more of them.
    if (code === 'renamed' || !hasTranslation(key)) return null
    // With six details the first four are listed, followed by ` +2`. With four or fewer nothing is
    // added.
    const more = detail.length > MOST_DETAILS ? ` +${detail.length - MOST_DETAILS}` : ''
    return <small key={code}>{translate(key, { detail: detail.slice(0, MOST_DETAILS).join(', ') + more })}</small>
  })
}

function ExternalServerAction({ server, step, isBusy, onAdd, onCheck, onOpen }: ExternalServerRowProps) {
  const { name, state, presentAs } = server
  // Several rows show the same button text, so the accessible label adds the server's name to tell
  // them apart. `more` is spread last and can override what stands before it.
  const button = (label: 'add' | 'check' | 'finish', onClick: () => void, more = {}) => {
    const text = translate(`connectors.import.${label}`)
    return (
      <Button ref={handsFocusToRow} data-size="compact" aria-label={`${text}: ${name}`} onClick={onClick} {...more}>
        {text}
      </Button>
    )
  }
  // A step goes before `state`, as the server's view was read before the import and may still say
  // `ready` after it has been added.
  switch (step?.step) {
    case 'added':
      return (
        <>
          <span role="status">{translate('connectors.import.added')}</span>
          {step.follow === 'check'
            ? button('check', () => onCheck(step.savedAs))
            : button('finish', () => onOpen(step.savedAs))}
        </>
      )
    // No button here, so a check can't be started a second time from this row while it runs.
    case 'checking':
      return <StatusLine state="running" word={translate('state.running')} />
    case 'working':
      return (
        <StatusLine
          state="ready"
          word={translate('state.ready_to_use')}
          detail={translatePlural('connectors.tool_count', step.tools)}
        />
      )
    case 'failed':
      // The server is already saved at this point, so the way on is to open it under `savedAs`,
      // which may differ from `name`.
      return (
        <>
          <StatusLine state="blocked" word={translate('state.blocked')} detail={step.detail} multiline />
          {button('finish', () => onOpen(step.savedAs))}
        </>
      )
    // Reached without a step and while adding. A server in the `attention` state can be added just
    // like a ready one; only `present` and `unsupported` get words in place of the button.
    default:
      if (state === 'present') return translate('connectors.import.present', { name: presentAs ?? name })
      if (state === 'unsupported') return translate('connectors.import.refused')
      // `loading` marks the row that is being added, while `disabled` holds back the other rows
      // too.
      return button('add', onAdd, { loading: step?.step === 'adding', disabled: isBusy })
  }
}

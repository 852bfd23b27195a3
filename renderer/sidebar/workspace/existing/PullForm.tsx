/*
 * Asks for a pull request and shows what was found. PullForm holds only the typed text; the lookup
 * belongs to the dialog, which gets the trimmed reference through onFind and hands the answer to
 * FoundPull. Typing again calls onChange, so that an old result doesn't stand beside a new
 * reference.
 */
import { type ReactNode, type Ref, useState } from 'react'
import type { PullRequestLookup } from '#core/records/pullRequests.ts'
import { translateWithFallback } from '#renderer/foundation/texts/ownWords.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import fields from '#renderer/kit/field/fields.module.css'
import { Input } from '#renderer/kit/field/Input.tsx'
import { PullRequestIcon } from '#renderer/kit/icons/icons.ts'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import styles from './existing.module.css'

interface PullFormProps {
  disabled: boolean
  ref: Ref<HTMLInputElement>
  /** What is typed now is about another one. */
  onChange(): void
  onFind(reference: string): void
}

/** Stands where the filter of the lists is. */
export function PullForm({ disabled, ref, onChange, onFind }: PullFormProps): ReactNode {
  const [reference, setReference] = useState('')
  const wanted = reference.trim()
  return (
    <form
      className={styles.ask}
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault()
        // Enter still submits from a read-only field, so a second search has to be stopped here
        // while one is running.
        if (wanted && !disabled) onFind(wanted)
      }}
    >
      <Input
        ref={ref}
        className={fields.box}
        aria-label={translate('workspace.open.pull_label')}
        placeholder={translate('workspace.open.pull_placeholder')}
        value={reference}
        onValueChange={(text: string) => {
          // The text is kept as typed, spaces included; only `wanted` is trimmed, so a field of
          // spaces finds nothing to send.
          setReference(text)
          onChange()
        }}
        // Disabled it would lose the focus.
        readOnly={disabled}
        spellCheck={false}
        autoComplete="off"
        data-pull-ref=""
      />
      <Button type="submit" disabled={!wanted} loading={disabled}>
        {translate('workspace.open.pull_find')}
      </Button>
    </form>
  )
}

export function FoundPull({ lookup }: { lookup: PullRequestLookup }): ReactNode {
  // These two answers carry no pull request, so they must return before the fields of a found one
  // are read.
  if (lookup.kind === 'invalid') return <Notice tone="warning">{translate('workspace.open.pull_invalid')}</Notice>
  if (lookup.kind === 'unavailable') return <Notice tone="warning">{translate('workspace.open.pull_missing')}</Notice>
  const { number, title, branch, crossRepository, worktree, local } = lookup
  // The lower-case word is both the end of the text key and the fallback: 'OPEN' asks for
  // `pull_state.open` and shows 'open' where no such text exists.
  const word = lookup.state.toLowerCase()
  const state = translateWithFallback(`workspace.open.pull_state.${word}`, word)
  // At most one hint appears. An existing worktree suppresses both, since its folder is simply
  // opened; otherwise a pull request from another repository gets the fork hint, even if a local
  // branch is reported too.
  return (
    <section className={styles.found} data-pull-found={number}>
      <PullRequestIcon />
      <h3 dir="auto">{title}</h3>
      <p>{translate('workspace.open.pull_line', { state, branch })}</p>
      {!worktree && crossRepository && <p data-pull-fork="">{translate('workspace.open.pull_fork', { number })}</p>}
      {!worktree && !crossRepository && local && <p>{translate('workspace.open.pull_local')}</p>}
    </section>
  )
}

/** The soul, to read and to write. What is begun stays until it is saved or given up, wherever the person goes meanwhile. */
import { type ReactNode, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { longestSoul } from '#core/engine/ossels.ts'
import { useHost, useVuzezStatus } from '#renderer/foundation/state/contexts.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { isComposing, listen } from '#renderer/kit/core/page/dom.ts'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { TextArea } from '#renderer/kit/field/TextArea.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { SheetFrame } from '#renderer/vuzez/sheets/SheetFrame.tsx'
import { useSoulEdit } from './edits.ts'
import { notifySoulChanged, saveSoulDocument, useSoulDocument } from './soul.ts'
import styles from './soul.module.css'

/** A field knows only one kind of line break; the file keeps its own. */
const shown = (text: string) => text.replaceAll('\r\n', '\n')
/**
 * Expects text with \n only, as the field gives it. A base with \r\n turns 'One\nTwo' into
 * 'One\r\nTwo', so text typed back to the original compares equal to base.text.
 */
const asIn = (base: string, text: string) => (base.includes('\r\n') ? text.replaceAll('\n', '\r\n') : text)

/**
 * Shows the document that useSoulDocument polls, or the editor once isWriting holds. Typing stores
 * an edit together with the document it was made from; save sends that base's revision, and close
 * or reload drops the edit so that the polled document counts again.
 */
export function SoulView(): ReactNode {
  useLocale()
  const name = useVuzezStatus(({ name }) => name)
  const api = useHost(({ api }) => api)
  const soul = useSoulDocument()
  const { edit, write } = useSoulEdit(soul?.agent?.person ?? null)
  const [isOpen, setOpen] = useState(false)
  const [isSaving, setSaving] = useState(false)
  const [problem, setProblem] = useState<'conflict' | 'failed' | null>(null)
  const [isAsking, setAsking] = useState(false)
  const begin = useRef<HTMLButtonElement>(null)

  // An edit keeps the base it began from even when a poll brings a newer soul, so that a save
  // names the revision the person started from.
  const base = edit?.base ?? soul
  const text = edit?.text ?? soul?.text ?? ''
  // A new revision with exactly the edited text is no conflict, as when this page's own save is
  // read back before the edit is dropped.
  const isNewer = Boolean(edit && soul && soul.revision !== edit.base.revision && soul.text !== edit.text)
  // A refused save counts as a conflict before the newer document has been polled; until then
  // isNewer is false and the reload button shows as loading.
  const isConflict = isNewer || (edit !== null && problem === 'conflict')
  const canSave = edit !== null && !isSaving && !isConflict
  // A kept edit opens the editor by itself, even with isOpen false after a remount. Without an
  // edit it takes both isOpen and a writable soul.
  const isWriting = write !== null && (edit !== null || (isOpen && soul?.writable === true))

  function close() {
    write?.(null)
    setOpen(false)
    setProblem(null)
    setAsking(false)
  }
  function type(typed: string) {
    if (!base || !write) return
    // Typing clears a failure but not a conflict, which another try at the same revision would not
    // resolve.
    if (problem === 'failed') setProblem(null)
    const next = asIn(base.text, typed)
    const { path, revision, agent } = base
    // Keeps the field there when the next line drops the edit.
    setOpen(true)
    // Typing 'One!' and then back to 'One' stores null, so Cancel closes without asking. In a
    // conflict the edit stays even then, because without it base would switch to the newer soul
    // while the person is typing.
    write(next === base.text && !isConflict ? null : { text: next, base: { text: base.text, path, revision, agent } })
  }
  async function save() {
    // The save key comes here without passing the button, so its conditions are checked again.
    if (!canSave || !edit) return
    setSaving(true)
    const outcome = await saveSoulDocument(api, edit.base, edit.text)
    setSaving(false)
    // The other outcomes leave the edit in place, with its words and its base.
    if (outcome === 'saved') close()
    else setProblem(outcome)
  }
  function reload() {
    write?.(null)
    setOpen(true)
    setProblem(null)
  }

  // An effect event sees the current save and edit, though the listener is attached only when
  // isWriting changes.
  const hearKey = useEffectEvent((event: KeyboardEvent) => {
    const isSave = event.key.toLowerCase() === 's' && (isMac ? event.metaKey : event.ctrlKey)
    if (!isSave || event.shiftKey || event.altKey || isComposing(event)) return
    // Comes before save, so the browser's own save dialog stays away even when there is nothing to
    // save.
    event.preventDefault()
    event.stopPropagation()
    void save()
  })
  useEffect(() => (isWriting ? listen(window, 'keydown', hearKey, { capture: true }) : undefined), [isWriting])

  // isWriting as of the last commit: only going from true to false moves the focus, so the first
  // render takes it from nobody.
  const was = useRef(false)
  useLayoutEffect(() => {
    // Whoever has written goes on where they began.
    if (was.current && !isWriting) begin.current?.focus({ preventScroll: true })
    was.current = isWriting
  }, [isWriting])

  const actions = isWriting ? (
    <>
      <Button
        variant="ghost"
        disabled={isSaving}
        onClick={() => (edit ? setAsking(true) : close())}
        data-soul-cancel=""
      >
        {translate('action.cancel')}
      </Button>
      <Button
        variant="primary"
        loading={isSaving}
        disabled={!canSave}
        focusableWhenDisabled
        onClick={() => void save()}
        data-soul-save=""
      >
        {translate('your_vuzez.name.save')}
      </Button>
    </>
  ) : (
    write &&
    soul?.writable && (
      <Button ref={begin} onClick={() => setOpen(true)} data-soul-edit="">
        {translate('your_vuzez.edit')}
      </Button>
    )
  )

  return (
    <SheetFrame
      kind="soul"
      title={translate('your_vuzez.soul')}
      foot={
        isWriting &&
        (isConflict ? (
          <Notice
            key="conflict"
            tone="warning"
            className={styles.notice}
            action={{ label: translate('action.reload'), loading: !isNewer, onPress: reload }}
          >
            {translate('your_vuzez.soul.conflict')}
          </Notice>
        ) : (
          problem && (
            <Notice key="failed" tone="error" className={styles.notice}>
              {translate('actions.not_done')}
            </Notice>
          )
        ))
      }
    >
      <header className={styles.preface}>
        <div>
          <h2>{translate('your_vuzez.soul.preface_title')}</h2>
          <p>{translate('your_vuzez.soul.preface', { name })}</p>
        </div>
        <div className={styles.actions}>{actions}</div>
        {base && <code data-soul-path="">{base.path}</code>}
      </header>
      {isWriting && base ? (
        <Letter path={base.path} text={shown(text)} disabled={isSaving} onType={type} />
      ) : (
        write &&
        soul &&
        (soul.text.trim() ? (
          <div className={styles.letter} dir="auto" data-soul-text="">
            {soul.text}
          </div>
        ) : (
          <p className={styles.empty} data-soul-empty="">
            {translate('your_vuzez.soul.empty')}
          </p>
        ))
      )}
      {soul === null && !isWriting && (
        <div data-soul-failed="">
          <Notice tone="error" action={{ label: translate('action.try_again'), onPress: notifySoulChanged }}>
            {translate('common.load_failed')}
          </Notice>
        </div>
      )}
      <ModalDialog
        open={isAsking}
        onOpenChange={setAsking}
        title={translate('your_vuzez.soul.discard_title')}
        description={translate('your_vuzez.soul.discard_body')}
        closeLabel={translate('action.cancel')}
        actions={
          <>
            <Button autoFocus onClick={() => setAsking(false)}>
              {translate('action.cancel')}
            </Button>
            <Button variant="danger" onClick={close} data-soul-discard-confirm="">
              {translate('your_vuzez.soul.discard_confirm')}
            </Button>
          </>
        }
      />
    </SheetFrame>
  )
}

interface LetterProps {
  path: string
  text: string
  /**
   * Becomes readOnly on the field, which can so keep focus and caret during a save.
   */
  disabled: boolean
  onType(text: string): void
}

/** Writing puts a ground under the text and moves no word; the caret stands at its end. */
function Letter({ path, text, disabled, onType }: LetterProps) {
  const field = useRef<HTMLTextAreaElement>(null)
  // Only on mount, or each keystroke would throw the caret to the end. The length is read from the
  // field itself, where a line break counts as one.
  useLayoutEffect(() => {
    const { length } = field.current!.value
    field.current!.focus({ preventScroll: true })
    field.current!.setSelectionRange(length, length)
  }, [])
  return (
    <TextArea
      ref={field}
      className={styles.writing}
      label={path}
      labelHidden
      dir="auto"
      rows={6}
      maxRows={longestSoul}
      maxLength={longestSoul}
      readOnly={disabled}
      value={text}
      onValueChange={onType}
      data-soul-editor=""
    />
  )
}

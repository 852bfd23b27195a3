/** The whole file of a profile, to read and, where that can be, to change. */
import { Fragment, type ReactNode, useState } from 'react'
import type { AgentProfileDocument } from '#core/engine/profiles.ts'
import { DetailHead } from '#renderer/customize/place/DetailHead.tsx'
import { DetailSheet } from '#renderer/customize/place/DetailSheet.tsx'
import { PageSkeleton } from '#renderer/customize/place/PageSkeleton.tsx'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { type AgentProfile, agentProfileGroupOf } from '#renderer/foundation/profiles/profiles.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { useKeptText } from '#renderer/foundation/state/useKeptText.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { TextArea } from '#renderer/kit/field/TextArea.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import styles from './profiles.module.css'
import { type ReadFailure, useProfileDocument } from './useProfileDocument.ts'

/**
 * The diff view is imported when it is first needed, at the reviewing stage, and not along with
 * the sheet.
 */
const ProfileChanges = lazyPart(async () => (await import('./ProfileChanges.tsx')).ProfileChanges)

/**
 * Goes from reading to writing to reviewing, and back to reading after a save. Asking comes in
 * when the person closes the sheet with a changed text; from there they return to writing or drop
 * the text.
 */
type Stage = 'reading' | 'writing' | 'reviewing' | 'asking'

/**
 * The form a text field holds: 'a\r\nb' becomes 'a\nb'. Editing and comparing use this form, and
 * asIn brings the file's own line ends back for review and saving.
 */
const plain = (text: string) => text.replaceAll('\r\n', '\n')
/** Fields know one end of a line. The file keeps its own. */
const asIn = ({ text }: AgentProfileDocument, written: string) =>
  text.includes('\r\n') ? plain(written).replaceAll('\n', '\r\n') : written

/**
 * Two failures have a text of their own; all others share the one for unavailable.
 */
const failureText = (failure: ReadFailure) =>
  translate(`customize.profile.${failure === 'missing' || failure === 'refused' ? failure : 'unavailable'}`)

const originOf = ({ origin }: AgentProfileDocument) => {
  // An origin that belongs to no known group is named as it stands.
  const group = agentProfileGroupOf(origin)
  return group ? translate(`customize.profiles.${group}`) : translate('customize.profile.source', { origin })
}

interface ProfileSheetProps {
  profile: AgentProfile
  onClose(): void
}

/**
 * Two texts are at work here: document.text, as last read or saved, and kept.text, what the person
 * is writing. The stage decides which of them is drawn and which footer goes with it. Reading the
 * latest version replaces the first and leaves the second alone, so an edit survives a conflict
 * and is compared with the new text afterwards.
 */
export function ProfileSheet({ profile, onClose }: ProfileSheetProps): ReactNode {
  const { id, name, description } = profile
  const { document, failure, saved, isBusy, read, save, forgetSaved } = useProfileDocument(id)
  const folder = useHost(({ state }) => state.workspace)
  // Folder and id both go into the key, so profiles with the same id in two folders don't share a
  // text. JSON keeps the parts apart: /work and scribe give profile ["/work","scribe"] document.
  const kept = useKeptText(`profile ${JSON.stringify([folder, id])} document`)
  /** Null: as it was left. What was being written comes back with the sheet, after a reload a moment later. */
  const [chosen, setStage] = useState<Stage | null>(null)
  // A kept text that isn't empty opens the sheet at writing. Once a stage was chosen it wins, even
  // when the kept text becomes empty.
  const stage = chosen ?? (kept.text ? 'writing' : 'reading')
  const path = document?.path ?? id
  // The file's text is normalized first; otherwise a file with \r\n would count as changed as soon
  // as it is opened for editing.
  const isChanged = stage !== 'reading' && document !== null && kept.text !== plain(document.text)
  /** Nobody knows what the file says now. */
  const isStopped = saved?.state === 'conflict' || saved?.state === 'unconfirmed'
  // After a conflict or an unconfirmed save, saving stays off until read() has succeeded and
  // cleared saved. A save that merely failed can be tried again at once.
  const canSave = isChanged && !isBusy && !isStopped && document.writable

  function write() {
    forgetSaved()
    // The button that calls this is rendered just for a loaded, writable document, so document
    // can't be null here.
    kept.write(plain(document!.text))
    setStage('writing')
  }
  function drop() {
    kept.finish(kept.text)
    onClose()
  }
  function close() {
    // While a text is open and a read or save is running, closing does nothing, so the outcome
    // still finds the sheet. At the reading stage a running read doesn't hold it open.
    if (isBusy && stage !== 'reading') return
    // Closing again while the question stands leads back here and leaves the question standing.
    if (isChanged) return setStage('asking')
    // As long as the document isn't there, nobody can tell whether the text is another.
    if (document && stage !== 'reading') kept.finish(kept.text)
    onClose()
  }
  async function keep() {
    // Taken before the wait, so that finish() gets the very text that was saved.
    const text = kept.text
    // If saving didn't work, the kept text and the stage stay as they are, and the notice for
    // saved shows above the changes.
    if (!document || !(await save(asIn(document, text)))) return
    kept.finish(text)
    // With no chosen stage the kept text decides again: once it is finished and empty, the sheet
    // is back at reading.
    setStage(null)
  }

  // Record makes the type checker ask for an entry for each stage. The one for reading is false or
  // undefined without a writable document, and the sheet then has no footer.
  const footers: Record<Stage, ReactNode> = {
    reading: document?.writable && (
      <Button disabled={isBusy} onClick={write}>
        {translate('customize.action.edit')}
      </Button>
    ),
    writing: (
      <>
        <Button disabled={isBusy} onClick={close}>
          {translate('action.cancel')}
        </Button>
        <Button variant="primary" disabled={!canSave} onClick={() => setStage('reviewing')}>
          {translate('action.review_changes')}
        </Button>
      </>
    ),
    reviewing: (
      <>
        <Button disabled={isBusy} onClick={() => setStage('writing')}>
          {translate('customize.profile.keep_editing')}
        </Button>
        <Button variant="primary" loading={isBusy} disabled={!canSave} onClick={() => void keep()}>
          {translate('your_vuzez.name.save')}
        </Button>
      </>
    ),
    asking: (
      <>
        <p role="alert" className={styles.question}>
          {translate('customize.profile.unsaved')}
        </p>
        <Button autoFocus onClick={() => setStage('writing')}>
          {translate('customize.profile.keep_editing')}
        </Button>
        <Button variant="danger" onClick={drop}>
          {translate('customize.profile.discard')}
        </Button>
      </>
    ),
  }

  return (
    <DetailSheet
      label={name}
      back={translate('customize.profiles')}
      onClose={close}
      footer={footers[stage] && <Fragment key={stage}>{footers[stage]}</Fragment>}
    >
      <DetailHead
        name={name}
        description={description}
        facts={[document && originOf(document), <code key="path">{path}</code>]}
      />
      {document?.kind === 'fleet' && (
        <p className={styles.remark}>{translate('customize.profile.fleet_file', { name })}</p>
      )}
      {document && !document.writable && (
        <p role="status" className={styles.remark} data-profile-read-only="">
          {[translate('customize.profile.read_only'), document.refusal_reason].filter(Boolean).join(' ')}
        </p>
      )}
      {saved?.state === 'failed' && <Notice tone="error">{saved.detail ?? translate('actions.not_done')}</Notice>}
      {isStopped && (
        <Notice
          tone="warning"
          action={{ label: translate('customize.profile.read_latest'), loading: isBusy, onPress: () => void read() }}
        >
          {translate(`customize.profile.${saved.state}`)} {failure && failureText(failure)}
        </Notice>
      )}
      {saved?.state === 'saved' && saved.document.activation.state === 'saved_reload_required' && (
        <Notice tone="info">
          {[translate('customize.profile.reload_required'), saved.document.activation.reason].filter(Boolean).join(' ')}
        </Notice>
      )}
      {!document && !failure && <PageSkeleton />}
      {!document && failure && (
        <Notice
          tone="error"
          {...(failure !== 'missing' && {
            action: { label: translate('action.try_again'), loading: isBusy, onPress: () => void read() },
          })}
        >
          {failureText(failure)}
        </Notice>
      )}
      {document && stage === 'reading' && (
        <pre dir="auto" className={styles.document} data-profile-document={id}>
          {document.text}
        </pre>
      )}
      {document && (stage === 'writing' || stage === 'asking') && (
        <TextArea
          mono
          autoFocus
          spellCheck={false}
          label={path}
          labelHidden
          rows={16}
          maxRows={40}
          disabled={isBusy}
          value={kept.text}
          onValueChange={(text) => {
            // Typing while the question stands counts as going on. It also pins the stage: for a
            // text that came back by itself, chosen is still null, and emptying the field would
            // otherwise switch to reading and take the field away.
            setStage('writing')
            kept.write(text)
          }}
          data-profile-text=""
        />
      )}
      {document && stage === 'reviewing' && (
        <ProfileChanges
          path={document.path ?? `${id}.toml`}
          original={document.text}
          modified={asIn(document, kept.text)}
        />
      )}
    </DetailSheet>
  )
}

/*
 * Checks a template link, previews what it carries and hands the payload on once it may be
 * imported. A change of link, api or person clears the old answer and, unless the link is blank,
 * starts a new check; pressing the button checks once more before onImport gets the payload.
 * Checks and imports share one begin function, so that an answer overtaken by a newer start is
 * dropped. A verified signature is enough to go on, while an unverified payload also needs the
 * ticked checkbox in PreviewCard.
 */
import { type ReactNode, useLayoutEffect, useRef, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { LinkedVuzezTemplate } from '#core/templates/link.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { Checkbox } from '#renderer/kit/choice/Checkbox.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { TextField } from '#renderer/kit/field/TextField.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { Chip } from '#renderer/kit/styled/chip/Chip.tsx'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import { VuzezMark } from '#renderer/vuzez/look/VuzezMark.tsx'
import { checkVuzezTemplateLink, templateProblemKey } from './checkLink.ts'
import styles from './templates.module.css'

export interface ImportDialogProps {
  api: Pick<HostApi, 'request'>
  person: string | null
  /** What somebody has clicked. */
  link?: string
  onClose(): void
  /** Answers what went wrong, for the person; null when it was added. */
  onImport(template: LinkedVuzezTemplate): Promise<string | null>
}

/**
 * The payload is kept together with the verdict it was checked under, so a new check replaces both
 * at once.
 */
interface Preview {
  payload: LinkedVuzezTemplate
  verified: boolean
}

/** Shows what a link holds before it is taken. Nobody's signature is believed that the platform hasn't checked. */
export function VuzezTemplateImportDialog({
  api,
  person,
  link: given = '',
  onClose,
  onImport,
}: ImportDialogProps): ReactNode {
  const [link, setLink] = useState(given)
  const [preview, setPreview] = useState<Preview | null>(null)
  const [isKnown, setKnown] = useState(false)
  const [problem, setProblem] = useState<string | null>(null)
  const [isBusy, setBusy] = useState(false)
  // Passing latest itself makes useState call it for the initial value, so the same begin lives as
  // long as the dialog. Calling begin() outdates the isLatest tests handed out before.
  const [begin] = useState(latest)
  const field = useRef<HTMLInputElement>(null)

  async function check(): Promise<Preview | null> {
    const isLatest = begin()
    setBusy(true)
    const checked = await checkVuzezTemplateLink(api, link, person)
    // An overtaken check leaves isBusy alone, since what came after it sets that flag itself: a
    // newer check clears it when done, a blank link clears it at once. The null also stops add.
    if (!isLatest()) return null
    setBusy(false)
    const next = checked.ok ? { payload: checked.payload, verified: checked.verifiedSignature } : null
    setPreview(next)
    setProblem(checked.ok ? null : translate(templateProblemKey(checked.reason)))
    return next
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: another link, or another person, is another question
  useLayoutEffect(() => {
    // The acknowledgement belongs to one link: a tick given for one sender must not carry over to
    // the next. In a layout effect this happens before the browser paints, so the new link isn't
    // seen beside the old preview.
    setKnown(false)
    setPreview(null)
    setProblem(null)
    if (link.trim()) void check()
    else setBusy(false)
    // Outdates the running check or import when the question changes or the dialog unmounts, also
    // when the new link is blank and no check follows.
    return () => void begin()
  }, [link, api, person])

  // With a preview, no work under way and no problem, verified true and isKnown false gives true,
  // while verified false needs isKnown. A failed import sets problem too, which keeps this false
  // until the effect above clears it.
  const canImport = preview !== null && !isBusy && problem === null && (preview.verified || isKnown)

  async function add() {
    if (!canImport) return
    // Once more: it may be a while since.
    const now = await check()
    // isKnown is the value from the click. If a link that was verified then comes back unverified
    // now, isKnown is still false and the import stops, with the fresh preview asking for the
    // tick.
    if (!now || !(now.verified || isKnown)) return
    const isLatest = begin()
    setBusy(true)
    const failure = await onImport(now.payload)
    // After an edit or an unmount the outcome belongs to a link no longer shown, so it neither
    // closes the dialog nor sets a problem.
    if (!isLatest()) return
    setBusy(false)
    if (failure === null) onClose()
    else setProblem(failure)
  }

  // The button spins only while there is a preview, so during the recheck and the import; the
  // first check merely leaves it disabled.
  return (
    <ModalDialog
      open
      wide
      onOpenChange={(open) => open || onClose()}
      initialFocus={field}
      title={translate('vuzez.template.import')}
      description={translate('vuzez.template.subtitle')}
      closeLabel={translate('action.close')}
      actions={
        <>
          <Button onClick={onClose}>{translate('action.cancel')}</Button>
          <Button
            variant="primary"
            loading={isBusy && preview !== null}
            disabled={!canImport}
            onClick={() => void add()}
            data-vuzez-template-confirm=""
          >
            {translate('vuzez.template.import')}
          </Button>
        </>
      }
    >
      <div className={styles.dialog}>
        <TextField
          ref={field}
          mono
          spellCheck={false}
          autoComplete="off"
          label={translate('vuzez.template.link_label')}
          value={link}
          error={problem ?? undefined}
          onValueChange={setLink}
          data-vuzez-template-input=""
        />
        {preview && <PreviewCard {...preview} isKnown={isKnown} onKnown={setKnown} />}
      </div>
    </ModalDialog>
  )
}

interface PreviewCardProps extends Preview {
  isKnown: boolean
  onKnown(isKnown: boolean): void
}

/**
 * Instructions are counted by code points, so an emoji made of two UTF-16 units counts as one
 * where length would give two. They stand in a pre, which keeps their line breaks.
 */
function PreviewCard({ payload, verified, isKnown, onKnown }: PreviewCardProps) {
  const { name, purpose, color, suggestedModel, agent, authorHandle, instructions } = payload
  // A named model wins; the agent steps in when suggestedModel is null or undefined, and with
  // neither there is no chip.
  const brain = suggestedModel ?? agent
  return (
    <section className={styles.card} data-vuzez-template-preview="">
      <div className={styles.who}>
        <VuzezMark size={16} color={color} />
        <b className="cut">{name}</b>
        {brain && <Chip tone="muted">{brain}</Chip>}
        {verified && (
          <StatusLine
            state="ready"
            size={11}
            word={translate('vuzez.template.signature_verified')}
            detail={authorHandle && translate('vuzez.template.signed_by', { author: authorHandle })}
          />
        )}
      </div>
      {purpose && <p>{purpose}</p>}
      {instructions && (
        <>
          <p className={styles.hint} data-vuzez-template-instructions-count="">
            {translate('vuzez.template.instructions_chars', { count: formatNumber([...instructions].length) })}
          </p>
          <pre className={styles.words} data-vuzez-template-instructions="">
            {instructions}
          </pre>
        </>
      )}
      {!verified && (
        <>
          <Notice tone="warning">{translate('vuzez.template.unsigned_warning')}</Notice>
          <Checkbox
            label={translate('vuzez.template.unsigned_ack')}
            checked={isKnown}
            onCheckedChange={(checked) => onKnown(checked === true)}
          />
        </>
      )}
      <p className={styles.hint}>{translate('vuzez.template.redaction_clean')}</p>
    </section>
  )
}

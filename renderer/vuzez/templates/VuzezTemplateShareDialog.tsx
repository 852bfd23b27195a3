/*
 * Shows a finished share link, the names of the fields read back out of it, and a report on what
 * was left out or redacted. The included fields come from parsing the link itself, the report from
 * the draft it was made of, so the two halves have different sources. Nothing here changes the
 * link: the string that is displayed is the one that is copied.
 */
import type { ReactNode } from 'react'
import { parseVuzezTemplateLink } from '#core/templates/link.ts'
import type { VuzezTemplate } from '#core/templates/template.ts'
import { copyText } from '#renderer/foundation/page/copyText.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { LockIcon, ShieldCheckIcon } from '#renderer/kit/icons/icons.ts'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { templateShareReport } from '#renderer/transcript/cardRecords/privacy.ts'
import styles from './templates.module.css'

export interface ShareDialogProps {
  /** What it was made of. */
  draft: Partial<VuzezTemplate>
  link: string
  onClose(): void
}

/**
 * Gives the report five extra keys with the value 'excluded', such as 'MEMORY.md': 'excluded'.
 * They are markers and hold no content; the object is built once, when the module loads.
 */
const neverShared = Object.fromEntries(
  ['MEMORY.md', 'USER.md', 'credentials', 'secrets', 'messages'].map((key) => [key, 'excluded']),
)

/** What a link holds that was just made, and what was kept out of it. */
export function VuzezTemplateShareDialog({ draft, link, onClose }: ShareDialogProps): ReactNode {
  const toasts = useToastManager()
  // Reading the link back lists what a receiver would find in it, not what the draft meant to put
  // there. The version and both signature fields are taken off the list, and soul is shown as a
  // character count instead. When parsing gives nothing, the empty object makes both paragraphs
  // disappear.
  const { version: _, signature: __, signedToken: ___, soul, ...held } = parseVuzezTemplateLink(link) ?? {}
  const fields = Object.keys(held)
  // The markers are spread last, so they win over a draft field of the same name.
  const { strippedKeys, redactedSecrets } = templateShareReport({ ...draft, ...neverShared })

  function copy() {
    // The toast depends on copyText's answer, so a failed copy isn't announced as done.
    if (copyText(link)) toasts.add({ title: translate('action.copied') })
  }
  return (
    <ModalDialog
      open
      wide
      onOpenChange={(open) => open || onClose()}
      title={translate('vuzez.template.share_title')}
      description={translate('vuzez.template.preview_fields')}
      closeLabel={translate('action.close')}
      actions={
        <>
          <Button onClick={onClose}>{translate('action.close')}</Button>
          <Button variant="primary" onClick={copy} data-vuzez-template-copy-confirm="">
            {translate('vuzez.template.share')}
          </Button>
        </>
      }
    >
      <div className={styles.dialog} data-vuzez-share-redaction-preview="">
        <div>
          {fields.length > 0 && (
            <p data-vuzez-redaction-included="">
              {translate('vuzez.mode.template_included_fields', { fields: fields.join(', ') })}
            </p>
          )}
          {soul && (
            <p className={styles.hint} data-vuzez-template-instructions-count="">
              {translate('vuzez.template.instructions_chars', { count: formatNumber([...soul].length) })}
            </p>
          )}
        </div>
        <pre className={styles.link}>{link}</pre>
        <section className={styles.card}>
          <h3>{translate('vuzez.template.redaction_title')}</h3>
          <div className={styles.point}>
            <LockIcon />
            <p data-vuzez-redaction-excluded="">{translate('vuzez.mode.template_excluded_list')}</p>
            <p className={styles.hint} data-vuzez-redaction-stripped="">
              {translate('vuzez.template.redaction_stripped', { fields: strippedKeys.join(', ') })}
            </p>
          </div>
          <div className={styles.point}>
            <ShieldCheckIcon />
            <p>{translate('vuzez.template.redaction_clean')}</p>
            {redactedSecrets && (
              <p className={styles.hint} data-vuzez-redaction-secrets="">
                {translate('vuzez.mode.template_secrets_redacted')}
              </p>
            )}
          </div>
        </section>
      </div>
    </ModalDialog>
  )
}

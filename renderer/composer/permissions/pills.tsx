/** What stands in the dial's place where it can't be turned. */
import { useId, useState } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { type RingValue, ringValue } from '#renderer/foundation/permissions/options.ts'
import { modeLabel, parsePermissionMode, parsePosture, postureLabel } from '#renderer/foundation/permissions/words.ts'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { activeComposer } from '#renderer/foundation/kept/composer.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import {
  type Icon,
  ListChecksIcon,
  LockIcon,
  PencilIcon,
  ShieldAlertIcon,
  ShieldCheckIcon,
  ShieldHalfIcon,
} from '#renderer/kit/icons/icons.ts'
import { Menu, MenuItem } from '#renderer/kit/menu/Menu.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { Tooltip } from '#renderer/kit/tooltip/Tooltip.tsx'
import { useActionHandler } from '#renderer/shell/actions/handlers.ts'
import { focusedElement } from '#renderer/shell/stores/elements.ts'
import { isModalOpen } from './cycleKey.ts'
import styles from './pill.module.css'

/** In a narrow window the icon is all there is, so each stop has its own. */
export const dialIcons = {
  ask: ShieldCheckIcon,
  accept_edits: PencilIcon,
  plan: ListChecksIcon,
  auto_review: ShieldHalfIcon,
  full_access: ShieldAlertIcon,
} satisfies Record<RingValue, Icon>

/** In a folder that nobody trusts, the agent gets no more rights. */
export function TrustLockPill() {
  // Called with true in trustFolder; the promise it gives tells whether the folder is trusted by
  // then.
  const trust = useApp(({ trust }) => trust)
  const toasts = useToastManager()
  const [isOpen, setOpen] = useState(false)
  // True from the click until the answer is in. It disables the menu's row, so the same question
  // isn't sent twice.
  const [isTrusting, setTrusting] = useState(false)
  const hintId = useId()
  const label = translate('permission.trust_locked')
  const hint = translate('permission.trust_locked_hint')

  // When isModalOpen() says yes, the call ends there and the menu stays as it was, so it doesn't
  // open beside a dialog.
  const open = () => isModalOpen() || setOpen(true)
  // Both actions lead to this menu: there is no mode to step through here, only the reason why and
  // the way to trust the folder.
  useActionHandler('app.permissions', open)
  useActionHandler('app.mode', open)

  async function trustFolder() {
    setTrusting(true)
    // A rejected promise counts as a plain no, so both take the path with the toast, and the row
    // is always enabled again afterwards.
    const isTrusted = await trust(true).catch(() => false)
    setTrusting(false)
    if (!isTrusted) return void toasts.add({ title: translateLive('trust.failed') })
    // Reached only when the folder is trusted. After a failure the menu stays open, which
    // closeOnClick={false} makes possible, and the person can try again from the same row.
    setOpen(false)
    // The dial has taken the place of this pill, to which the focus would return.
    if (!focusedElement()) activeComposer()?.focus()
  }

  // The visible label may be cut short, so aria-label carries the name in full. The hint sits in a
  // hidden span, which aria-describedby can still read out.
  const trigger = (
    <button
      type="button"
      className={styles.pill}
      aria-label={label}
      aria-describedby={hintId}
      data-permission-locked=""
    >
      <LockIcon size={14} />
      <span className={joinClasses('cut', styles.spare)}>{label}</span>
      <span id={hintId} hidden>
        {hint}
      </span>
    </button>
  )
  return (
    <Menu trigger={trigger} side="top" tooltip={hint} open={isOpen} onOpenChange={setOpen}>
      <MenuItem
        label={translate('action.trust_folder')}
        detail={hint}
        disabled={isTrusting}
        closeOnClick={false}
        data-permission-trust=""
        onClick={() => void trustFolder()}
      />
    </Menu>
  )
}

/** A cloud computer has its own rights; they are only told. */
export function CloudPermissionChip() {
  // The selector itself never gives null, so a null can come only from the hook. The two cases
  // part below: null shows as 'ask', any other word goes through parsePosture.
  const postureWord = useConversationPart(({ state }) => state.permissionPosture ?? '')
  const modeWord = useConversationPart(({ state }) => state.mode)
  const posture = postureWord === null ? 'ask' : parsePosture(postureWord)
  const mode = parsePermissionMode(modeWord)
  const name = translate('composer.permission')
  // Tests the word and not the parsed mode, so that a conversation which has named no mode gets
  // the general name and not a mode it never spoke of.
  const alone = modeWord ? modeLabel(mode) : name
  const label = posture ? translate('common.pair', { a: modeLabel(mode), b: postureLabel(posture) }) : alone
  // Mode and posture fold into one stop of the ring, so the chip bears the same icon as the dial
  // would for that pair.
  const DialIcon = dialIcons[ringValue(mode, posture)]
  return (
    <Tooltip label={translate('mode.cloud_unavailable')}>
      <span
        role="note"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: its tooltip says why it can't be changed, for the keyboard too
        tabIndex={0}
        className={styles.pill}
        aria-label={translate('common.pair', { a: name, b: label })}
        data-cloud-permission=""
      >
        <DialIcon size={14} />
        <span className={joinClasses('cut', styles.spare)}>{label}</span>
      </span>
    </Tooltip>
  )
}

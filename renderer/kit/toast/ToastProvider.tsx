/*
 * Hands a toast manager down through context and puts one toast region after the children. The
 * region takes its records from the manager's toaster and calls the render function here for a
 * toast, which StyledToast turns into the look of the page: a mark by tone, the texts, an optional
 * action and a close button. StyledToast passes no text to ToastTitle and ToastDescription; it
 * takes just the tone, the shortcut and the action from the record.
 */
import type { ReactNode } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { PortalContainerContext } from '#renderer/kit/core/react/portal.ts'
import { CheckIcon, CloseIcon, type Icon, WarningIcon } from '#renderer/kit/icons/icons.ts'
import { classes } from '#renderer/kit/styled/classes.ts'
import type { ToastRecord } from './toaster.ts'
import { pageToasts, type ToastManager, ToastManagerContext, type ToastNotice } from './toastManager.ts'
import { PlacedToastRegion, Toast, ToastAction, ToastClose, ToastDescription, ToastTitle } from './toastParts.tsx'
import styles from './toast.module.css'

interface ToastProviderProps {
  children?: ReactNode
  manager?: ToastManager
  maxVisible?: number
  dismissLabel?: string
}

/** Shows the toasts of the page, above everything else on it. To be mounted once. */
export function ToastProvider({ children, manager = pageToasts, maxVisible = 3, dismissLabel }: ToastProviderProps) {
  // Called for its effect alone: translate below is given no locale, so nothing here uses an
  // answer.
  useLocale()
  // The translated text steps in for null and undefined. An empty string handed in would stay.
  const dismiss = dismissLabel ?? translate('ui.notice.dismiss')
  return (
    <ToastManagerContext value={manager}>
      {children}
      {/* What a toast opens, such as the tooltip of its button, lies above it. */}
      <PortalContainerContext value={null}>
        <PlacedToastRegion
          toaster={manager.toaster}
          aria-label={translate('ui.toast.region')}
          align="center"
          maxVisible={maxVisible}
          expanded
          className={styles.region}
        >
          {(toast) => <StyledToast toast={toast} dismissLabel={dismiss} />}
        </PlacedToastRegion>
      </PortalContainerContext>
    </ToastManagerContext>
  )
}

type Tone = NonNullable<NonNullable<ToastNotice['data']>['tone']>

/**
 * Typed over Tone, so a new tone without an icon here doesn't compile.
 */
const marks: Record<Tone, Icon> = { success: CheckIcon, error: CloseIcon, attention: WarningIcon }

function StyledToast({ toast: { data, action }, dismissLabel }: { toast: ToastRecord; dismissLabel: string }) {
  // A toast may carry no data. The empty object leaves tone and shortcut undefined, so neither
  // mark nor key is drawn.
  const { tone, shortcut }: NonNullable<ToastNotice['data']> = data ?? {}
  const Mark = tone && marks[tone]
  return (
    <Toast className={joinClasses(classes.overlay, styles.toast)} data-toast="" data-tone={tone}>
      {Mark && <Mark className={styles.mark} />}
      <div className={styles.text}>
        <ToastTitle />
        <ToastDescription className={styles.description} />
      </div>
      {action && (
        <ToastAction render={<Button variant="ghost" data-size="compact" />}>
          {action.label}
          {shortcut && (
            <kbd className="key" data-cap="">
              {shortcut}
            </kbd>
          )}
        </ToastAction>
      )}
      <ToastClose render={<IconButton label={dismissLabel} data-size="compact" icon={<CloseIcon size={14} />} />} />
    </Toast>
  )
}

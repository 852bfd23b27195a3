/**
 * The box in which messages are written. It keeps the draft and makes one message of it; sending is up to the view that
 * shows it. This part is drawn for changes around it, never for a key or for a piece of a reply.
 */
import { type MouseEvent, memo, useImperativeHandle, useRef } from 'react'
import { useStore } from 'zustand'
import { Tray } from '#renderer/composer/attachments/Tray.tsx'
import { useDrops } from '#renderer/composer/attachments/useDrops.ts'
import { ActivityLine, usePersona } from '#renderer/composer/focus/ActivityLine.tsx'
import { useToastLift } from '#renderer/composer/focus/useToastLift.ts'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { AutomationChip } from './AutomationChip.tsx'
import type { Box } from './box.ts'
import styles from './composer.module.css'
import { createComposerApi } from './edits.ts'
import { sendKeyHints } from './enterKey.ts'
import { Field } from './Field.tsx'
import { Notices } from './Notices.tsx'
import { useMidTurnEnter, useSendKey } from './preferences.ts'
import { SendControls } from './SendControls.tsx'
import { ComposerDock } from './slots.ts'
import { Tools } from './Tools.tsx'
import type { ComposerProps } from './types.ts'
import { useBox } from './useBox.ts'

export type { ComposerApi, ComposerProps } from './types.ts'

const VoiceHistory = lazyPart(async () => (await import('#renderer/composer/focus/VoiceHistory.tsx')).VoiceHistory)

const mark = (isSet: boolean) => (isSet ? '' : undefined)

export const Composer = memo(function Composer(props: ComposerProps) {
  const { conversationId, draftKey, row, rowLabel, rowCalm = false, apiRef } = props
  const { model = null, showModel = false, agents = false, allowDraftWhileDisabled = false } = props
  useLocale()
  const root = useRef<HTMLDivElement>(null)
  const [box, facts] = useBox(props)
  const { api, person, folder, cloud, held, attach, disabled, running, stopping, steer, onStop, onEscape } = facts
  const sending = useStore(box.draft, ({ sending }) => sending)
  const isReading = useStore(box.draft, ({ preparing }) => preparing !== null)
  const { dropping, boxEvents } = useDrops(box, root)
  const persona = usePersona(conversationId)
  const midTurnHint = useMidTurnHint(persona.name)
  useImperativeHandle(apiRef, () => createComposerApi(box), [box])
  useToastLift(root)

  const key = conversationId ?? draftKey
  const isWorking = running && !disabled
  return (
    <div
      ref={root}
      className={styles.composer}
      data-composer=""
      data-voice-composer={key}
      data-voice-thread={conversationId}
      data-running={mark(running)}
      data-sending={mark(sending)}
      data-dropping={mark(dropping)}
      data-placed={mark(Boolean(row))}
      aria-busy={isReading || undefined}
    >
      {key && api.voiceCall && (
        <VoiceHistory
          key={`${box.scope} ${folder}`}
          box={box}
          place={{ account: person, workspace: folder, composerKey: key }}
        />
      )}
      <Notices box={box} root={root} cloud={cloud} agents={agents} held={held} />
      <div className={`raised ${styles.box}`} {...boxEvents}>
        {row && (
          // biome-ignore lint/a11y/useSemanticElements: buttons that belong together, and no fields of a form
          <div
            role="group"
            aria-label={rowLabel ?? translate('overview.context')}
            className={styles.row}
            data-composer-row=""
            data-calm={mark(rowCalm)}
            onMouseDown={(event) => stayInField(box, event)}
          >
            {row}
          </div>
        )}
        {isWorking && persona.isAtHome && <ActivityLine conversationId={conversationId} name={persona.name} />}
        <Tray box={box} disabled={disabled && !allowDraftWhileDisabled} />
        <div className={styles.line}>
          <AutomationChip box={box} />
          <Field
            box={box}
            placeholder={isWorking && steer ? midTurnHint : props.placeholder}
            cloud={cloud}
            disabled={disabled}
            writable={allowDraftWhileDisabled}
          />
        </div>
        {/* biome-ignore lint/a11y/noStaticElementInteractions: what can be pressed are the buttons in it */}
        <div className={styles.controls} data-composer-controls="" onMouseDown={(event) => stayInField(box, event)}>
          <Tools
            {...{ box, cloud, attach, disabled, model, showModel, agents }}
            conversationId={conversationId ?? null}
          />
          <SendControls
            {...{ box, cloud, disabled, held, running, stopping }}
            queueScope={conversationId !== undefined && !cloud ? box.scope : undefined}
            canSteer={Boolean(steer)}
            canStop={Boolean(onStop)}
            escapeStops={!onEscape}
          />
        </div>
      </div>
      <ComposerDock conversationId={conversationId ?? null} />
    </div>
  )
})

/** Who presses something beside the field, such as another model, goes on writing: their letters would press buttons there. */
function stayInField({ field }: Box, event: MouseEvent<HTMLElement>) {
  // What the menus and dialogs of those buttons hear comes by here too.
  if (event.target instanceof Element && event.target.closest('[popover]')) return
  event.preventDefault()
  field.current?.focus()
}

/** Says what the send key does while a turn runs, and which key does the other thing. */
function useMidTurnHint(vuzez: string): string {
  const key = sendKeyHints(useSendKey(), isMac).alternateInWords
  const steers = useMidTurnEnter() === 'steer'
  return translate(steers ? 'composer.guide_while_working' : 'composer.queue_while_working', { vuzez, key })
}

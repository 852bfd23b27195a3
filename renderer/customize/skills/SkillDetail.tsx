/** One skill: what it tells agents, what lies behind it, and what can be done with it. */
import { type ReactNode, useEffect, useRef, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { SkillAudit } from '#core/engine/skills.ts'
import type { SkillResult } from '#renderer/apps/records/answers.ts'
import { humanizeIdentifier } from '#renderer/apps/records/identifier.ts'
import type { Skill } from '#renderer/apps/skills/groups.ts'
import { removeSkill, setSkillEnabled, trustSkill, updateSkill } from '#renderer/apps/skills/requests.ts'
import { type Approval, NetworkApproval } from '#renderer/customize/browse/NetworkApproval.tsx'
import { DetailHead } from '#renderer/customize/place/DetailHead.tsx'
import { DetailSheet } from '#renderer/customize/place/DetailSheet.tsx'
import { PowerSwitch } from '#renderer/customize/shared/PowerSwitch.tsx'
import { RemovalDialog } from '#renderer/customize/shared/RemovalDialog.tsx'
import { parentFolder, revealOrCopyPath } from '#renderer/customize/shared/revealOrCopyPath.ts'
import { isCustomizePageAvailable } from '#renderer/foundation/page/host.ts'
import { useIsHere } from '#renderer/foundation/page/useIsHere.ts'
import {
  clearSkillIntent,
  selectPlugin,
  selectSkill,
  useSkillSelection,
} from '#renderer/foundation/state/shared/customize.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { Chip } from '#renderer/kit/styled/chip/Chip.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { handsFocusWithin } from '#renderer/shell/pieces/settings/handFocus.ts'
import { openCustomize } from '#renderer/shell/stores/customize.ts'
import { SkillAuditList } from './SkillAuditList.tsx'
import { SkillText } from './SkillText.tsx'
import styles from './skills.module.css'
import { skillNeedsReview } from './useSkillAudits.ts'
import { useSkillText } from './useSkillText.ts'

/** What can be done changes once it is done. */
const handsFocusToSwitch = handsFocusWithin('[data-customize-detail]', '[role="switch"]')

interface SkillDetailProps {
  api: HostApi
  row: Skill
  /** Undefined until it is known; null where there is none. */
  audit: SkillAudit | null | undefined
  /** Something has been done, or tried. */
  onChanged(): void
}

export function SkillDetail({ api, row, audit, onChanged }: SkillDetailProps): ReactNode {
  const { name, label, enabled, group, plugin, path, description } = row
  const toasts = useToastManager()
  const text = useSkillText(api, row, audit)
  const mustRead = skillNeedsReview(audit)
  // Until the person has decided, they see it all as it is written.
  const [asked, setAsked] = useState<{ audit?: boolean; file?: boolean }>({})
  const showsAudit = !!audit && (asked.audit ?? mustRead)
  const showsFile = asked.file ?? mustRead
  const [isRemoving, setRemoving] = useState(false)
  const [isReplacing, setReplacing] = useState(false)
  useIntent((intent) => {
    if (intent === 'uninstall') setRemoving(true)
    else setAsked((before) => ({ ...before, [intent]: true }))
  })
  const { run, isBusy, approval } = useDeeds(api, onChanged, label)

  const can = (action: string) => !!audit?.available_actions.includes(action)
  const isChangedHere = audit?.integrity === 'local_content_drift'
  const folder = parentFolder(path)
  const hasAudit = !!audit || !['other_apps', 'built_in'].includes(group)

  async function remove() {
    const isGone = await run(() => removeSkill(api, name, audit ?? null), 'skills.uninstalled')
    setRemoving(false)
    if (isGone) selectSkill(null)
  }

  async function update() {
    await run(() => updateSkill(api, name, audit!), 'skills.updated')
    setReplacing(false)
  }

  const from =
    plugin && isCustomizePageAvailable('plugins') ? (
      <Chip
        onClick={() => {
          selectPlugin(plugin)
          openCustomize('plugins')
        }}
      >
        {translate('plugins.from', { name: humanizeIdentifier(plugin) })}
      </Chip>
    ) : (
      plugin && translate('plugins.from', { name: humanizeIdentifier(plugin) })
    )

  return (
    <DetailSheet
      label={label}
      back={translate('customize.skills')}
      onClose={() => selectSkill(null)}
      footer={
        <>
          {can('trust') && <p className={styles.remark}>{translate('skills.trust_note')}</p>}
          {can('trust') && (
            <Button
              ref={handsFocusToSwitch}
              disabled={isBusy || !text.isCurrent}
              focusableWhenDisabled
              onClick={() => void run(() => trustSkill(api, name, audit!), 'skills.trusted')}
            >
              {translate('skills.trust')}
            </Button>
          )}
          {can('update') && (
            <Button
              ref={handsFocusToSwitch}
              disabled={isBusy}
              focusableWhenDisabled
              onClick={() => (isChangedHere ? setReplacing(true) : void update())}
            >
              {translate('skills.update')}
            </Button>
          )}
          {hasAudit && (
            <Button
              variant="ghost"
              disabled={!audit}
              aria-expanded={showsAudit}
              onClick={() => setAsked({ ...asked, audit: !showsAudit })}
            >
              {translate(showsAudit ? 'action.hide_details' : 'skills.audit')}
            </Button>
          )}
          {folder && (
            <Button variant="ghost" onClick={() => void revealOrCopyPath(api, folder, toasts)}>
              {translate('skills.open_folder')}
            </Button>
          )}
          {can('remove') && (
            <Button variant="ghost" className={styles.remove} disabled={isBusy} onClick={() => setRemoving(true)}>
              {translate('skills.uninstall')}
            </Button>
          )}
        </>
      }
    >
      <DetailHead
        name={label}
        description={description}
        facts={[translate(`skills.group.${group}`), from, name !== label && <code key="name">{name}</code>]}
        power={
          !mustRead && (
            <PowerSwitch
              name={label}
              on={enabled}
              busy={isBusy}
              onChange={(on) => void run(() => setSkillEnabled(api, name, on), on ? 'skills.now_on' : 'skills.now_off')}
            />
          )
        }
      />
      {showsAudit && <SkillAuditList audit={audit} />}
      <SkillText {...text} isPlain={showsFile} />
      <p className={styles.file}>
        <span className="cut" title={path ?? name}>
          {path ?? name}
        </span>
        <Button
          variant="ghost"
          data-size="compact"
          aria-expanded={showsFile}
          onClick={() => setAsked({ ...asked, file: !showsFile })}
        >
          {translate('skills.show_file')}
        </Button>
      </p>
      {isRemoving && can('remove') && (
        <RemovalDialog
          title={translate('skills.uninstall_title', { name: label })}
          line={translate(can('update') && !isChangedHere ? 'skills.uninstall_line' : 'skills.uninstall_own_line')}
          busy={isBusy}
          onClose={() => setRemoving(false)}
          onRemove={() => void remove()}
        />
      )}
      {isReplacing && (
        <RemovalDialog
          title={translate('skills.update_title', { name: label })}
          line={translate('skills.update_line')}
          label={translate('skills.update')}
          busy={isBusy}
          onClose={() => setReplacing(false)}
          onRemove={() => void update()}
        />
      )}
      {approval}
    </DetailSheet>
  )
}

/** What a command elsewhere wanted to see here. It is meant once. */
function useIntent(obey: (intent: 'file' | 'audit' | 'uninstall') => void) {
  const { intent } = useSkillSelection()
  const latest = useRef(obey)
  useEffect(() => {
    latest.current = obey
  })
  useEffect(() => {
    if (intent === null) return
    clearSkillIntent()
    if (intent === 'file' || intent === 'audit' || intent === 'uninstall') latest.current(intent)
  }, [intent])
}

/** One at a time. What stops at the network settings asks, and then goes on by itself. */
function useDeeds(api: HostApi, onChanged: () => void, name: string) {
  const toasts = useToastManager()
  const [isBusy, setBusy] = useState(false)
  const [stopped, setStopped] = useState<Approval | null>(null)
  const isHere = useIsHere()

  /** Answers whether it was done, and the person still looks at it. */
  async function run(deed: () => Promise<SkillResult>, success: TextKey): Promise<boolean> {
    setBusy(true)
    const { ok, problem, approvalHost } = await deed()
    setBusy(false)
    if (approvalHost && isHere()) {
      setStopped({ host: approvalHost, retry: () => void run(deed, success) })
      return false
    }
    toasts.add({ title: ok ? translateLive(success, { name }) : (problem ?? translateLive('skills.not_done')) })
    onChanged()
    return ok && isHere()
  }

  const approval = (
    <NetworkApproval
      api={api}
      approval={stopped}
      onEnd={(problem) => {
        setStopped(null)
        if (problem !== null) toasts.add({ title: problem })
      }}
    />
  )
  return { run, isBusy, approval }
}

/** Below the dial's options: what has been allowed beforehand, and can be taken back. */
import { redactCredentials } from '#core/secrets/credentials.ts'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { permissionRuleSummary, ruleActionLabel } from '#renderer/foundation/permissions/words.ts'
import { useHost, useWorkspaceStatus } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { isScratchFolder } from '#renderer/foundation/state/workspace/untrusted.ts'
import { formatClockTime } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { CloseIcon } from '#renderer/kit/icons/icons.ts'
import { MenuDivider, MenuItem, MenuSection } from '#renderer/kit/menu/Menu.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { AutoReviewRecentBlocks } from './AutoReviewRecentBlocks.tsx'
import styles from './menu.module.css'
import type { RulesState } from './rules.ts'
import { useOneAtATime } from './useOneAtATime.ts'

/**
 * The dial hands down what it already holds: `rules` comes from the hook that also loads them, so
 * the menu asks for nothing itself.
 */
interface Props {
  /**
   * Null while the choice is for new conversations. There are then no grants and no recent blocks
   * to list, and only the folder's rules can appear.
   */
  threadId: string | null
  /** Somebody else has fixed the posture. */
  isFixed: boolean
  rules: RulesState
  /**
   * Already narrowed by the dial: null as well when a pause exists but the posture isn't `ask`.
   */
  pause: { reason: string } | null
}

export function DialMenuSections({ threadId, isFixed, rules, pause }: Props) {
  return (
    <>
      {isFixed && (
        <p role="status" className={styles.note} data-permission-repo-locked="">
          {translate('settings.set_elsewhere')}
        </p>
      )}
      <FolderRules {...rules} />
      {threadId !== null && <Grants threadId={threadId} />}
      {threadId !== null && <AutoReviewRecentBlocks threadId={threadId} pause={pause} />}
    </>
  )
}

/** The item goes when it has done its work; the keys stay with the menu. */
const keepFocusInMenu = ({ target }: Event) =>
  (target as Element | null)?.closest<HTMLElement>('[role="menu"]')?.focus()

/**
 * Returns the props that a rule and a grant have in common, to be spread into a `MenuItem`.
 * Credentials are taken out before the text is translated, so the visible label and the title
 * carry the same redacted words.
 */
const revoking = (summary: string) => {
  const label = translate('permission.revoke_grant', { summary: redactCredentials(summary) })
  return { label: <span className={joinClasses('cut', styles.line)}>{label}</span>, title: label, icon: <CloseIcon /> }
}

/**
 * Draws nothing until an answer has come. After that an empty list gets a note, but only where
 * there is a real folder: with no workspace, or in a scratch folder, an empty list draws nothing,
 * while rules that do exist are listed even there.
 */
function FolderRules({ answer, remove, removing }: RulesState) {
  const host = useHost(({ state }) => state)
  const isScratch = useWorkspaceStatus((workspace) => isScratchFolder(workspace, host))
  const hasFolder = host.workspace !== null && !isScratch
  const rules = answer?.status === 'ok' ? answer.rules : []
  if (answer === undefined || (rules.length === 0 && !hasFolder)) return null
  return (
    <>
      <MenuDivider />
      {rules.length === 0 ? (
        <p className={styles.note} data-permission-rules-empty="">
          {translate('permission.no_repo_rules')}
        </p>
      ) : (
        <MenuSection label={translate('approval.allow_repo')}>
          {rules.slice(0, 8).map((rule) => (
            <MenuItem
              key={rule.removal_token}
              {...revoking(permissionRuleSummary(rule))}
              detail={ruleActionLabel(rule.action)}
              disabled={removing !== null}
              closeOnClick={false}
              data-permission-rule={rule.removal_token}
              onClick={(event) => {
                // The focus has to move first: the item is disabled during the removal and gone
                // after it, and the keyboard would otherwise lose its place in the menu.
                keepFocusInMenu(event)
                void remove(rule.removal_token)
              }}
            />
          ))}
        </MenuSection>
      )}
    </>
  )
}

/**
 * Lists what was granted in this conversation alone. Nothing is taken out of the list here: an
 * entry goes when `approvalGrants` in the conversation's state no longer has it.
 */
function Grants({ threadId }: { threadId: string }) {
  const all = useConversationPart(({ state }) => state.approvalGrants, threadId)
  const commands = useConversationPart(({ commands }) => commands, threadId)
  const toasts = useToastManager()
  // While one id is being worked on, `busy` isn't null and every entry is disabled, not just the
  // one that was clicked.
  const [busy, alone] = useOneAtATime()
  // Those for the whole folder stand above, among its rules.
  const grants = [...(all?.values() ?? [])].filter(({ scope }) => scope !== 'workspace')
  if (!commands || grants.length === 0) return null

  const revoke = (id: string) =>
    alone(id, async () => {
      const { kind, message } = await commands.revokeApprovalGrant(id)
      // `gone` counts as done too, since the grant no longer exists. Any other kind leaves a
      // toast, with the message that came back or, without one, the general text.
      if (kind !== 'revoked' && kind !== 'gone') toasts.add({ title: message ?? translate('permission.failed') })
    })

  return (
    <>
      <MenuDivider />
      <MenuSection label={translate('permission.grants')}>
        {grants.map(({ grant_id: id, summary, tool_name, granted_at }) => (
          <MenuItem
            key={id}
            {...revoking(summary || tool_name)}
            detail={formatClockTime(granted_at)}
            disabled={busy !== null}
            closeOnClick={false}
            data-approval-grant={id}
            onClick={(event) => {
              keepFocusInMenu(event)
              void revoke(id)
            }}
          />
        ))}
      </MenuSection>
    </>
  )
}

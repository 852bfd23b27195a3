/*
 * Asks for an address and a role, and sends the invitation to the current organization. Both
 * inputs live in kept texts rather than in the state of the component, with the organization's id
 * in their keys, so each organization has its own draft. A sent invitation and a cancelled one
 * finish both texts; a refused one leaves them as they are. The list behind the dialog is brought
 * up to date through the `reload` that is passed in.
 */
import type { ReactNode } from 'react'
import { useIsHere } from '#renderer/foundation/page/useIsHere.ts'
import { finishAll, useKeptText } from '#renderer/foundation/state/useKeptText.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { inviteToOrg } from '#renderer/settings/organization/client.ts'
import { useOrganization } from '#renderer/settings/organization/context.ts'
import { FieldDialog } from '#renderer/settings/organization/FieldDialog.tsx'
import styles from '#renderer/settings/organization/organization.module.css'
import { ORG_ROLES, OrgRole } from '#renderer/settings/organization/records.ts'
import { useOrgChange } from '#renderer/settings/organization/useOrgChange.ts'
import { roleLabel } from '#renderer/settings/organization/words.ts'
import { SelectButton } from '#renderer/shell/pieces/OptionMenu.tsx'

interface InviteDialogProps {
  reload(): Promise<unknown>
  onClose(): void
}

export function InviteDialog({ reload, onClose }: InviteDialogProps): ReactNode {
  const { organization, can } = useOrganization()!
  const email = useKeptText(`invitation ${organization.id}`)
  const chosen = useKeptText(`invitation role ${organization.id}`)
  const { refusal, isBusy, change } = useOrgChange(reload)
  // Only who may change roles can invite an owner; for others that role isn't offered at all.
  const roles = ORG_ROLES.filter((role) => role !== 'owner' || can('org.member.role.write'))
  // Looked up among the roles on offer, not taken from the text directly. If 'owner' was chosen
  // and the right to grant it is lost afterwards, this falls back to 'member', both in the button
  // and in what is sent.
  const role = roles.find((one) => one === chosen.text) ?? 'member'
  const isHere = useIsHere()

  async function invite(address: string) {
    const values = { role: roleLabel(role) }
    if (!(await change((place) => inviteToOrg(place, address, role), 'org.invite.sent', values))) return
    // Both at once, so that the next invitation doesn't start with the role of this one.
    finishAll([email, chosen])
    if (isHere()) onClose()
  }
  function cancel() {
    finishAll([email, chosen])
    onClose()
  }
  return (
    <FieldDialog
      title={translate('org.invite.title', { org: organization.displayName })}
      field={{ label: translate('org.invite.email'), type: 'email' }}
      text={email}
      submit={translate('org.invite.send')}
      onSubmit={(address) => void invite(address)}
      onCancel={cancel}
      {...{ isBusy, refusal, onClose }}
    >
      <div className={styles.choice}>
        <span aria-hidden>{translate('org.invite.role')}</span>
        <SelectButton
          label={translate('org.invite.role')}
          value={role}
          options={roles.map((value) => ({ value, label: roleLabel(value) }))}
          onChange={(value) => chosen.write(OrgRole.parse(value))}
        />
      </div>
    </FieldDialog>
  )
}

/*
 * Asks before a member is taken out, and words the same removal as leaving when the member is the
 * person using the app. The caller opens it by passing a member and closes it by passing null.
 * Confirming closes the dialog first and then hands the request to the caller's change function,
 * so the outcome shows outside it.
 */
import { type ReactNode, useRef } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { type OrgPlace, removeOrgMember } from '#renderer/settings/organization/client.ts'
import { useOrganization } from '#renderer/settings/organization/context.ts'
import type { OrgMember } from '#renderer/settings/organization/records.ts'
import type { OrgChange } from '#renderer/settings/organization/useOrgChange.ts'
import { personName } from '#renderer/settings/organization/words.ts'

interface RemoveDialogProps {
  /** Null while nobody is meant. */
  member: OrgMember | null
  change: OrgChange['change']
  onClose(): void
}

export function RemoveDialog({ member, change, onClose }: RemoveDialogProps): ReactNode {
  const context = useOrganization()
  // Cancel gets the first focus, so pressing Enter right after opening removes nobody.
  const cancel = useRef<HTMLButtonElement>(null)
  // This return stands after the hooks, since React needs them to run in the same order whether or
  // not a member is given.
  if (!member || !context) return null
  const { me, changed } = context
  const { displayName: org } = context.organization
  const { userId } = member
  const name = personName(member, userId)
  const isSelf = userId === me

  function remove() {
    onClose()
    const act = (place: OrgPlace) => removeOrgMember(place, userId)
    // Leaving also passes the context's changed as a fourth argument, because one's own belonging
    // changes then, not just the list.
    void (isSelf ? change(act, 'org.members.left', { org }, changed) : change(act, 'org.members.removed', { name }))
  }
  return (
    <ModalDialog
      open
      title={isSelf ? translate('org.members.leave_title', { org }) : translate('org.members.remove_title', { name })}
      description={translate(isSelf ? 'org.members.leave_line' : 'org.members.remove_line', { org })}
      closeLabel={translate('action.close')}
      initialFocus={cancel}
      onOpenChange={onClose}
      actions={
        <>
          <Button variant="danger" data-org-confirm-remove="" onClick={remove}>
            {translate(isSelf ? 'org.members.leave' : 'org.members.remove')}
          </Button>
          <Button ref={cancel} variant="primary" onClick={onClose}>
            {translate('action.cancel')}
          </Button>
        </>
      }
    />
  )
}

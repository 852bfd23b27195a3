/** Everybody who takes part in a shared conversation, as faces in its header. */
import type { ReactNode } from 'react'
import { type ComposerHandle, useComposer } from '#renderer/foundation/kept/composer.ts'
import { useVuzezStatus } from '#renderer/foundation/state/contexts.ts'
import { useGroupDialog } from '#renderer/foundation/state/shared/groups.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import type { AgentView, PersonView } from '#renderer/foundation/thread/types.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { afterTask } from '#renderer/kit/core/page/timing.ts'
import { ContextMenu, MenuItem, Submenu } from '#renderer/kit/menu/Menu.tsx'
import { Avatar, AvatarStack } from '#renderer/kit/styled/avatar/Avatar.tsx'
import { Tooltip } from '#renderer/kit/tooltip/Tooltip.tsx'
import { AgentAvatar, VuzezRestMark } from '#renderer/transcript/marks/marks.tsx'
import { useSheetToggle } from './GroupPeopleActions.tsx'

/**
 * Shows the people, the agents now at work and the Vuzez as one stack of faces, and nothing when
 * no other person and no active agent is there. The stack is a button that toggles the members
 * sheet through the shared group dialog request. Where the person can send and there is a
 * composer, it also carries a context menu whose items put a mention into that composer.
 */
const idle: readonly AgentView['state'][] = ['ready', 'blocked', 'stopped', 'unconfirmed']
/**
 * An agent without a start time doesn't count, whatever its state; one that has started counts
 * unless its state is among `idle`.
 */
const isActive = ({ startedAt, state }: AgentView) => startedAt !== null && !idle.includes(state)

export function ConversationPeople({ canSend }: { canSend: boolean }): ReactNode {
  useLocale()
  const conversationId = useConversationPart(({ meta }) => meta.conversationId)
  const people = useConversationPart(({ view }) => view.people) ?? []
  const agents = (useConversationPart(({ view }) => view.agents) ?? []).filter(isActive)
  const vuzez = useVuzezStatus(({ name }) => name)
  const composer = useComposer()
  const request = useGroupDialog()
  // A request for another conversation counts as none, so it doesn't make this button look open.
  const asked = request?.conversationId === conversationId ? request?.kind : null
  const toggle = useSheetToggle({ kind: 'members', conversationId: conversationId ?? '', asked: asked ?? null })
  const others = people.filter(({ you }) => !you)
  // This return has to stay below the hooks, which must run in the same order on each render.
  if (conversationId === null || (others.length === 0 && agents.length === 0)) return null

  // The count of people includes you, though `others` doesn't: you, two more and one active agent
  // give 3 people, a fixed 1, and 1 agent.
  const label = [
    translatePlural('people.count', people.length),
    translatePlural('ossels.count', 1),
    ...(agents.length ? [translatePlural('agents.count', agents.length)] : []),
  ].join(' · ')
  const button = (
    <Button variant="ghost" aria-label={label} data-group-people-trigger="" {...toggle}>
      <AvatarStack label={label}>
        {people.map(({ id, name }) => (
          <Avatar key={id} id={id} name={name} size={24} decorative />
        ))}
        {agents.map((agent) => (
          <Avatar key={agent.key} name={agent.title} size={24} decorative>
            <AgentAvatar agent={agent} size={20} />
          </Avatar>
        ))}
        <Avatar vuzez name={vuzez} size={24} decorative>
          <VuzezRestMark size={20} />
        </Avatar>
      </AvatarStack>
    </Button>
  )
  if (!canSend || !composer) return <Tooltip label={label}>{button}</Tooltip>
  return <ContextMenu menu={<Mentions {...{ others, vuzez, composer }} />}>{button}</ContextMenu>
}

interface MentionsProps {
  others: readonly PersonView[]
  vuzez: string
  composer: ComposerHandle
}

function Mentions({ others, vuzez, composer }: MentionsProps) {
  // The menu gives the focus back first.
  const mention = (name: string) => afterTask(() => composer.insert(`@${name} `))
  return (
    <Submenu label={translate('menu.mention')} shortcut="M">
      {others.map(({ id, name }) => (
        <MenuItem key={id} label={name} onClick={() => mention(name)} />
      ))}
      <MenuItem label={vuzez} onClick={() => mention('vuzez')} />
    </Submenu>
  )
}

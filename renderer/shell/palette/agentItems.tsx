/*
 * Turns each runnable agent into a palette entry that starts a new conversation with it. The agent
 * that `modelChoice` holds at the moment also shows its model, as badge and among the search
 * terms; the others have an empty badge. Choosing an entry changes that shared choice.
 */
import { externalAgentModelName } from '#renderer/foundation/engine/agentOptions.ts'
import { modelChoice } from '#renderer/foundation/engine/modelChoice.ts'
import { brandKeyFor } from '#renderer/foundation/page/brands.ts'
import { prettyModelName } from '#renderer/foundation/state/list/modelNames.ts'
import type { RunnableAgent } from '#renderer/foundation/state/summaries/runnableAgents.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { BrandMark } from '#renderer/kit/marks/BrandMark.tsx'
import type { ThingItem } from './items.ts'
import { normalizePaletteText } from './score.ts'

/**
 * Terms are normalized as the query is, because `paletteScore` compares them by plain prefix. Null
 * gives no words.
 */
const words = (text: string | null) =>
  normalizePaletteText(text ?? '')
    .split(' ')
    .filter(Boolean)

/** A new conversation with each agent from outside that can run here. */
export function agentLaunchItems(agents: readonly RunnableAgent[]): ThingItem[] {
  const chosen = modelChoice.agent()
  return agents.map((agent) => {
    const { id, name, version } = agent
    const model = chosen?.id === id ? prettyModelName(externalAgentModelName(id, chosen.model)) : null
    return {
      ...{ kind: 'thing', value: `agent:${id}`, badge: model ?? '' },
      label: translate('palette.new_session_with', { name }),
      terms: ['new', 'session', 'start', 'agent', 'acp', id.toLowerCase(), ...words(name), ...words(model)],
      mark: <BrandMark kind="agent" name={name} service={brandKeyFor(id, name)} size={16} />,
      marks: { 'data-action': `agent.new.${id}`, 'data-agent-launch': id },
      // The agent is set before `startNew`, so that the choice already stands when the new
      // conversation begins.
      run({ app, s }) {
        modelChoice.setAgent({ id, name, version })
        app.startNew()
        s.focusComposer()
      },
    }
  })
}

import { currentRoute } from '#renderer/foundation/routes/navigation.ts'
import { missingSessions } from '#renderer/foundation/state/conversations/remembered.ts'
import { LinkStore } from '#renderer/shell/stores/link.ts'

// The conversation of a link stands open until it is known that there is none.
LinkStore.subscribe(({ isWrong }, before) => {
  const route = currentRoute()
  if (isWrong && !before.isWrong && route.kind === 'conversation') missingSessions.add(route.id)
})

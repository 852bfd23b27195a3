import { useEffect, useState } from 'react'
import { systemClock } from '#core/clock.ts'
import {
  MISSION_MAIL_PAGE_SIZE,
  type MissionMailEvent,
  type MissionMailPage,
  readMissionMailPage,
  subscribeMissionMail,
} from '#renderer/foundation/fleet/missionMail.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'

const againMs = 5000

/** What doesn't fit begins the next page. */
export function appendLiveMail(page: MissionMailPage, event: MissionMailEvent): MissionMailPage {
  if (page.hasMore || event.sequence <= page.nextAfter) return page
  if (page.events.length >= MISSION_MAIL_PAGE_SIZE) return { ...page, hasMore: true }
  return { ...page, events: [...page.events, event], nextAfter: event.sequence }
}

interface Told {
  page: MissionMailPage | null
  problem: string | null
}

/**
 * The messages after one, and on the last page those that come. Where nobody can tell of them as they come, it is read
 * again and again. Another `seq` reads it anew.
 */
export function useMailPage(run: string, after: number, seq: number): Told {
  const api = useHost(({ api }) => api)
  const folder = useHost(({ state }) => state.workspace)
  const [told, setTold] = useState<Told & { after: number }>({ after, page: null, problem: null })

  // biome-ignore lint/correctness/useExhaustiveDependencies: another number is the reason to read anew
  useEffect(() => {
    let isOver = false
    let stop = () => {}
    const again = () => {
      stop = systemClock.after(againMs, () => void read(false))
    }

    async function read(isFirst: boolean) {
      const result = await readMissionMailPage(api, folder, run, after)
      if (isOver) return
      if (!result.ok) {
        setTold({ after, page: null, problem: result.error })
        if (result.status >= 500 || result.status === 429) again()
        return
      }
      setTold({ after, page: result.data, problem: null })
      if (result.data.hasMore) return
      if (isFirst && folder !== null) follow(folder, result.data)
      else again()
    }

    function follow(workspace: string, first: MissionMailPage) {
      let page = first
      stop = subscribeMissionMail(api, workspace, run, first.nextAfter, {
        onEvent(event) {
          page = appendLiveMail(page, event)
          setTold({ after, page, problem: null })
          if (page.hasMore) stop()
        },
        onError: again,
      })
    }
    void read(true)
    return () => {
      isOver = true
      stop()
    }
  }, [api, folder, run, after, seq])
  return told.after === after ? told : { page: null, problem: null }
}

/** The phones that are there, and what the chosen one shows now. */
import { useEffect, useReducer, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { systemClock } from '#core/clock.ts'

/**
 * What the hook reads of a listed device: the id asks for its frames, the label is for people.
 */
export interface SimulatorDevice {
  id: string
  label: string
}

type Simulators = NonNullable<HostApi['simulators']>

const nextMs = 1000

/** Null until it is there. */
type Frame = { id: string; picture: string } | 'failed' | null

export function useSimulator(simulators: Simulators) {
  const [refreshes, refresh] = useReducer((count: number) => count + 1, 0)
  const [devices, setDevices] = useState<readonly SimulatorDevice[] | null>(null)
  const [chosen, choose] = useState('')
  // An id that has left the list falls back to the first device. With no list yet, or an empty
  // one, there is no device and no frames are asked for.
  const device = devices?.find(({ id }) => id === chosen) ?? devices?.[0] ?? null

  // biome-ignore lint/correctness/useExhaustiveDependencies: the person looks anew
  useEffect(() => {
    // Keeps a late answer from replacing the list of a newer request, or from being set after
    // unmounting.
    let isOver = false
    void simulators
      .list()
      .catch(() => [])
      .then((listed) => isOver || setDevices(listed))
    return () => {
      isOver = true
    }
  }, [simulators, refreshes])

  const frame = useFrames(simulators, device?.id ?? null, refreshes)
  return { devices, device, choose, refresh, frame }
}

/** One picture after the other, for as long as somebody sees them. */
function useFrames(simulators: Simulators, id: string | null, refreshes: number): Frame {
  const [frame, setFrame] = useState<Frame>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the person looks anew
  useEffect(() => {
    // Drops the last picture and any failure before the new run, so a refresh visibly starts over.
    setFrame(null)
    if (id === null) return
    let isOver = false
    let isAsking = false
    let hasFailed = false
    let cancel = () => {}
    async function look() {
      cancel()
      // At most one request runs at a time, and a hidden page asks for nothing. A failure ends the
      // loop until a refresh or another device starts this effect again.
      if (isAsking || hasFailed || document.hidden) return
      isAsking = true
      const picture = await simulators.frame(id!).catch(() => null)
      isAsking = false
      if (isOver) return
      hasFailed = picture === null
      setFrame(picture === null ? 'failed' : { id: id!, picture })
      // The wait begins when a picture has come, so a reply that takes 300 ms makes a round of
      // about 1300 ms.
      if (!hasFailed) cancel = systemClock.after(nextMs, () => void look())
    }
    void look()
    // Hiding the page cancels the pending wait, and showing it again asks at once.
    document.addEventListener('visibilitychange', look)
    return () => {
      isOver = true
      cancel()
      document.removeEventListener('visibilitychange', look)
    }
  }, [simulators, id, refreshes])
  // When the device changes, the first render comes before the effect has cleared the old picture.
  // Comparing ids keeps one phone's picture from appearing under another.
  return frame !== 'failed' && frame?.id !== id ? null : frame
}

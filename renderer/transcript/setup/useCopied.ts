import { useEffect, useState } from 'react'
import { copyText } from '#renderer/foundation/page/copyText.ts'
import { afterTask } from '#renderer/kit/core/page/timing.ts'

/** Copies a text, and for a moment after each success says that it has. Of another text it doesn't. */
export function useCopied(text: string, forMs: number) {
  const [last, setLast] = useState<{ text: string } | null>(null)
  useEffect(() => (last ? afterTask(() => setLast(null), forMs) : undefined), [last, forMs])
  return {
    copied: last?.text === text,
    copy() {
      if (copyText(text)) setLast({ text })
    },
  }
}

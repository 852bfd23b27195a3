import { useCallback, useEffect, useRef, useState } from 'react'
import { copyText } from '#renderer/foundation/page/copyText.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { announce } from '#renderer/kit/core/page/announce.ts'
import { afterTask } from '#renderer/kit/core/page/timing.ts'
import { MOTION } from '#renderer/kit/styled/motion.ts'

/** Copies a text where nothing else says so. Answers whether it worked. */
export function copyAloud(text: string): boolean {
  const isCopied = copyText(text)
  announce(translate(isCopied ? 'action.copied' : 'actions.not_done'))
  return isCopied
}

/** Copies a text, and for a moment after each success says that it has. `copy` answers whether it worked. */
export function useCopied(text: string, forMs: number = MOTION.copyMs) {
  const [last, setLast] = useState<{ text: string } | null>(null)
  useEffect(() => (last ? afterTask(() => setLast(null), forMs) : undefined), [last, forMs])

  const latest = useRef(text)
  useEffect(() => {
    latest.current = text
  })
  const copy = useCallback(() => {
    const isCopied = copyAloud(latest.current)
    if (isCopied) setLast({ text: latest.current })
    return isCopied
  }, [])

  return {
    /** This very text. */
    copied: last?.text === text,
    /** Whatever the text was then: for one that still grows. */
    copiedAny: last !== null,
    copy,
  }
}

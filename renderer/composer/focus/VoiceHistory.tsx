/** What was said in the calls that began at this composer, to be read again or taken into the message. */
import { useEffect, useState } from 'react'
import { useStore } from 'zustand'
import type { Box } from '#renderer/composer/box/box.ts'
import { appendDraft } from '#renderer/composer/box/edits.ts'
import { written } from '#renderer/foundation/kept/drafts.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { whenText } from '#renderer/foundation/schedule/schedules.ts'
import { currentVuzezName } from '#renderer/foundation/slots.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ChevronDownIcon } from '#renderer/kit/icons/icons.ts'
import {
  deleteVoiceHistory,
  readVoiceHistory,
  subscribeVoiceHistory,
  type VoicePlace,
  type VoiceSegmentRecord,
  voiceRecordPrefix,
} from '#renderer/shell/voice/history.ts'
import styles from './around.module.css'

/**
 * The segments arrive as one flat list and are grouped here by callId. A Set keeps the order in
 * which ids first appear, so calls stand in the order of their first segments: segments of calls
 * a, a, b give two entries, a and then b. While the list is empty, nothing is drawn, not even the
 * summary.
 */
export function VoiceHistory({ box, place }: { box: Box; place: VoicePlace }) {
  useLocale()
  const segments = useSegments(voiceRecordPrefix(place))
  if (segments.length === 0) return null
  const calls = [...new Set(segments.map(({ callId }) => callId))]
  return (
    <details className={styles.history} data-voice-history="">
      <summary>
        {translate('vuzez.voice.history')}
        <ChevronDownIcon size={14} />
      </summary>
      <ol className="scroll">
        {calls.map((id) => (
          <Call key={id} box={box} segments={segments.filter(({ callId }) => callId === id)} />
        ))}
      </ol>
    </details>
  )
}

function useSegments(prefix: string): readonly VoiceSegmentRecord[] {
  const [segments, setSegments] = useState<readonly VoiceSegmentRecord[]>([])
  useEffect(() => {
    // Reads can overlap, since a change may be announced while an earlier read is still under way.
    // Each read takes its own turn, and a result whose turn has passed is dropped, so a slow old
    // read can't overwrite a newer one.
    const begin = latest()
    async function read() {
      const isLatest = begin()
      const found = await readVoiceHistory(prefix)
      if (isLatest()) setSegments(found)
    }
    void read()
    const stop = subscribeVoiceHistory(read)
    return () => {
      stop()
      // Taking one more turn makes a read that is still under way stale, so it can't put the
      // segments of the old prefix into the state.
      begin()
    }
  }, [prefix])
  return segments
}

const speakerOf = ({ role }: VoiceSegmentRecord) =>
  role === 'user' ? translate('people.you') : currentVuzezName() || translate('vuzez.default_name')

function Call({ box, segments }: { box: Box; segments: readonly VoiceSegmentRecord[] }) {
  useLocale()
  // A group made by VoiceHistory holds at least one segment; the 0 only keeps an empty list from
  // throwing here.
  const began = new Date(segments[0]?.at ?? 0).toISOString()
  const words = segments.map((segment) => `${speakerOf(segment)}: ${segment.text}`).join('\n')
  // The selector gives a boolean, so typing redraws the call only when the answer flips. Once the
  // draft holds exactly these words the button is off, and editing them in the draft turns it on
  // again.
  const canAdd = useStore(
    box.draft,
    (draft) => !draft.sending && !draft.preparing && !written(draft).text.includes(words),
  )
  function remove() {
    // The pressed button goes away with the call, so the focus moves to the field first.
    box.field.current?.focus()
    void deleteVoiceHistory(segments)
  }
  return (
    <li className={styles.call} data-voice-history-call="">
      <time dateTime={began}>{whenText(began)}</time>
      {segments.map((segment) => (
        <p key={segment.recordKey} data-voice-segment={segment.role}>
          <strong>{speakerOf(segment)}</strong> <bdi>{segment.text}</bdi>
        </p>
      ))}
      {segments.some(({ temporary }) => temporary) && <small role="status">{translate('vuzez.voice.temporary')}</small>}
      <footer>
        <Button data-size="compact" data-voice-handoff="" disabled={!canAdd} onClick={() => appendDraft(box, words)}>
          {translate('vuzez.voice.add_to_draft')}
        </Button>
        <Button variant="ghost" data-size="compact" onClick={remove}>
          {translate('action.remove')}
        </Button>
      </footer>
    </li>
  )
}

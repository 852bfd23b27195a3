/*
 * Answers each question posted to this thread with one message: the matching lines.
 */
import { matchingLines, type SearchPattern } from './pattern.ts'

export type MatchQuestion = [content: string, pattern: SearchPattern, most: number]

addEventListener('message', ({ data }: MessageEvent<MatchQuestion>) => postMessage(matchingLines(...data)))

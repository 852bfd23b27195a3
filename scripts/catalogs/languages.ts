/** How each language is written. A translation that breaks this is a fault, which the check finds. */
import type { Locale } from '#core/locales.ts'

export interface Writing {
  /** Its quotation marks. */
  quotes: string
  /** How it speaks to the person, everywhere. */
  address: string
  /** Words of another form of address, or of another country. */
  never?: string
  /** The Vuzez keeps its own name here. */
  persona?: true
  cyrillic?: true
  /** Written without spaces between words. */
  joined?: true
  /** Its signs at the end of a sentence, as patterns. */
  stop?: string
  question?: string
  colon?: string
}

export const languages: Record<Exclude<Locale, 'en'>, Writing> = {
  ca: { quotes: '«»', address: 'tu', never: 'vostè|vostès|vós' },
  cs: { quotes: '„“', address: 'vy', never: 'tvůj|tvá|tvé|tvoje' },
  de: { quotes: '„“', address: 'du', never: 'Ihnen|Ihre|Ihrem|Ihren|Ihrer|Ihres', persona: true },
  'es-419': { quotes: '“”', address: 'tú', never: 'usted|ustedes|vosotros', persona: true },
  fr: { quotes: '«»', address: 'vous', never: 'tu|ton|ta|tes', persona: true },
  hi: { quotes: '“”‘’', address: 'आप', never: 'तुम|तू|तुम्हारा', stop: '।' },
  id: { quotes: '“”', address: 'Anda', never: 'silakan|mohon|kamu' },
  it: { quotes: '“”', address: 'tu', never: 'Lei|Suo|Sua' },
  ja: { quotes: '「」', address: 'です・ます', stop: '。', question: '？', colon: '[:：]', joined: true },
  ko: { quotes: '“”‘’', address: '(none)', never: '당신' },
  nl: { quotes: '„”', address: 'je', never: 'u|uw' },
  pl: { quotes: '„”', address: 'Ty', never: 'Pan|Pani' },
  'pt-BR': { quotes: '“”', address: 'você', never: 'tu|ecrã|ficheiro' },
  ru: { quotes: '«»', address: 'вы', never: 'ты|твой|твоя|твои', cyrillic: true },
  sv: { quotes: '”', address: 'du', never: 'ni|er|ert' },
  tr: { quotes: '“”', address: 'siz', never: 'sen|senin' },
  uk: { quotes: '«»', address: 'ви', never: 'ти|твій|твоя|\\p{L}*[ыэъё]\\p{L}*', cyrillic: true },
  vi: { quotes: '“”', address: 'bạn', never: 'quý khách' },
  'zh-Hans': { quotes: '“”', address: '你', never: '您', stop: '。', question: '？', colon: '：', joined: true },
  'zh-Hant': { quotes: '「」', address: '你', never: '您', stop: '。', question: '？', colon: '：', joined: true },
}

/*
 * Checks that particles follow a value's last letter, and that slots inside values stay unfilled.
 */
import { expect, it } from 'vitest'
import { fillText } from './fillText.ts'

// 서울 ends in ㄹ (remainder 8), so it takes 로 as after a vowel; 'notes.md' and '' keep both forms.
it.each([
  ['{name}이(가) {what}을(를) 바꿈', { name: '도우미', what: '파일' }, '도우미가 파일을 바꿈'],
  ['{name}은(는) {where}(으)로', { name: '민준', where: '서울' }, '민준은 서울로'],
  ['{name}과(와) {where}(으)로', { name: '지우', where: '부산' }, '지우와 부산으로'],
  ['{name}을(를) 읽음', { name: 'notes.md' }, 'notes.md을(를) 읽음'],
  ['{name}을(를) 읽음', { name: '' }, '을(를) 읽음'],
  ['{name}: {other}이(가)', { name: '{other}이(가) $&' }, '{other}이(가) $&: {other}이(가)'],
])('%s', (text, values, filled) => expect(fillText(text, values)).toBe(filled))

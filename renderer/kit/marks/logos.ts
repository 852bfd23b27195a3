/**
 * The logos of the parties that the application names. They are a file of their own, which a page fetches with the first
 * mark that it shows. A logo of one colour comes without any, and gets the party's here.
 */
import anthropic from '@lobehub/icons-static-svg/icons/anthropic.svg?raw'
import cerebras from '@lobehub/icons-static-svg/icons/cerebras-color.svg?raw'
import codex from '@lobehub/icons-static-svg/icons/codex-color.svg?raw'
import figma from '@lobehub/icons-static-svg/icons/figma-color.svg?raw'
import fireworks from '@lobehub/icons-static-svg/icons/fireworks.svg?raw'
import gemini from '@lobehub/icons-static-svg/icons/gemini-color.svg?raw'
import grok from '@lobehub/icons-static-svg/icons/grok.svg?raw'
import huggingface from '@lobehub/icons-static-svg/icons/huggingface-color.svg?raw'
import lmstudio from '@lobehub/icons-static-svg/icons/lmstudio.svg?raw'
import novita from '@lobehub/icons-static-svg/icons/novita.svg?raw'
import openrouter from '@lobehub/icons-static-svg/icons/openrouter.svg?raw'
import stepfun from '@lobehub/icons-static-svg/icons/stepfun-color.svg?raw'
import together from '@lobehub/icons-static-svg/icons/together-color.svg?raw'
import zai from '@lobehub/icons-static-svg/icons/zai.svg?raw'
import atlassian from 'simple-icons/icons/atlassian.svg?raw'
import clickup from 'simple-icons/icons/clickup.svg?raw'
import discord from 'simple-icons/icons/discord.svg?raw'
import github from 'simple-icons/icons/github.svg?raw'
import linear from 'simple-icons/icons/linear.svg?raw'
import neon from 'simple-icons/icons/neon.svg?raw'
import prisma from 'simple-icons/icons/prisma.svg?raw'
import supabase from 'simple-icons/icons/supabase.svg?raw'
import telegram from 'simple-icons/icons/telegram.svg?raw'
import type { BrandKey } from '#renderer/foundation/page/brands.ts'

/** One picture for every ground, or one for each theme. */
export type BrandImage = string | { light: string; dark: string }

const asUrl = (svg: string) => `data:image/svg+xml,${encodeURIComponent(svg)}`

const inked = (svg: string, colour: string) =>
  asUrl(
    svg.includes('currentColor')
      ? svg.replaceAll('currentColor', colour)
      : svg.replace('<svg', `<svg fill="${colour}"`),
  )

const pair = (svg: string, light: string, dark: string): BrandImage => ({
  light: inked(svg, light),
  dark: inked(svg, dark),
})

const black = '#14171c'
const white = '#f6f7f9'

/** Parties without a row here are shown by a glyph. */
export const BRAND_IMAGES: Partial<Record<BrandKey, BrandImage>> = {
  github: pair(github, '#1f2328', white),
  linear: pair(linear, '#5e6ad2', '#8f99f0'),
  figma: asUrl(figma),
  supabase: inked(supabase, '#34b27b'),
  discord: inked(discord, '#6572f5'),
  telegram: inked(telegram, '#26a5e4'),
  openrouter: pair(openrouter, black, white),
  huggingface: asUrl(huggingface),
  anthropic: pair(anthropic, '#181818', '#faf9f5'),
  // It brings a white ground along, which marks have themselves.
  openaiCodex: asUrl(codex.replace(/<path[^>]*fill="#fff"[^>]*>(?:<\/path>)?/, '')),
  gemini: asUrl(gemini),
  lmstudio: pair(lmstudio, '#4338ca', '#a5b4fc'),
  atlassian: pair(atlassian, '#1868db', '#669df1'),
  clickup: inked(clickup, '#7b68ee'),
  neon: pair(neon, '#0b8f67', '#34d59a'),
  prisma: pair(prisma, '#2d3748', '#e2e8f0'),
  cerebras: asUrl(cerebras),
  together: asUrl(together),
  fireworks: pair(fireworks, '#5019c5', '#a58bff'),
  zai: pair(zai, black, white),
  xai: inked(grok, '#ffffff'),
  stepfun: asUrl(stepfun),
  novita: inked(novita, '#000000'),
}

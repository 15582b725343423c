import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import * as simpleIcons from 'simple-icons'
import type { Plugin } from 'vite'

interface LogoSet {
  readonly width?: number
  readonly height?: number
  readonly icons: Readonly<Record<string, { readonly body: string; readonly width?: number; readonly height?: number }>>
}

/** Toolkits whose logo goes by another name. */
const logoNames: Readonly<Record<string, string>> = {
  bigquery: 'googlebigquery',
  cal: 'caldotcom',
  discordbot: 'discord',
  gemini: 'google-gemini',
  gmail: 'google-gmail',
  google_analytics: 'google-analytics',
  google_maps: 'google-maps',
  googlecalendar: 'google-calendar',
  googledrive: 'google-drive',
  googlemeet: 'google-meet',
  googlephotos: 'google-photos',
  hackernews: 'ycombinator',
  huggingface: 'hugging-face',
  microsoft_teams: 'microsoft-teams',
  one_drive: 'microsoft-onedrive',
  perplexityai: 'perplexity',
  slackbot: 'slack',
  twitter: 'x',
}

const toolkits = [
  ...Object.keys(logoNames),
  ...`airtable algolia amplitude anthropic asana basecamp bitbucket box brevo calendly canvas circleci clickup
  cloudflare coda confluence contentful databricks datadog digitalocean discord dropbox elevenlabs eventbrite evernote
  exa facebook figma firebase firecrawl frontapp github gitlab googledocs googleforms googlesheets googleslides
  googletasks grafana greenhouse gusto heroku hubspot instagram intercom jira linear linkedin loom mailchimp mem0
  metabase miro mixpanel monday mongodb mysql neon netlify notion obsidian okta openai pagerduty paypal pinterest
  pipedrive postgresql posthog quickbooks reddit redis retool salesforce segment semrush sendgrid sentry shopify slack
  snowflake spotify square stripe supabase surveymonkey tableau tavily telegram tiktok todoist toggl trello twilio
  typeform vercel webflow whatsapp woocommerce wordpress xero youtube zapier zendesk zoho zoom`.split(/\s+/),
]

function readLogos(): (name: string) => string | null {
  const file = createRequire(import.meta.url).resolve('@iconify-json/logos/icons.json')
  const { icons, width = 256, height = 256 } = JSON.parse(readFileSync(file, 'utf8')) as LogoSet
  const plain = new Map(
    Object.values(simpleIcons).flatMap((icon) => ('slug' in icon ? [[icon.slug, icon] as const] : [])),
  )
  return (name) => {
    const { body, ...size } = icons[`${name}-icon`] ?? icons[name] ?? {}
    const box = { width, height, ...size }
    const icon = plain.get(name)
    // A word cannot be read on a small tile, so a sign is better, even in one colour.
    if (body && !(icon && box.width > 1.5 * box.height))
      return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${box.width} ${box.height}">${body}</svg>`
    return icon ? icon.svg.replace('<svg ', `<svg fill="#${icon.hex}" `) : null
  }
}

/** Puts the logos of the apps beside the page, each in a file that is read when its logo is shown. */
export const integrationLogos: Plugin = {
  name: 'integration-logos',
  apply: 'build',
  generateBundle() {
    const logoOf = readLogos()
    for (const toolkit of toolkits) {
      const source = logoOf(logoNames[toolkit] ?? toolkit)
      if (source) this.emitFile({ type: 'asset', fileName: `integrations/catalog/${toolkit}.svg`, source })
      else this.warn(`There is no logo of ${toolkit}`)
    }
  },
}

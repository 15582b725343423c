import type { CatalogApp } from '../workspace.ts'

/** Apps that people know, by the section of the Store: `key` or `key=Name`. */
const known: Readonly<Record<string, string>> = {
  generative_media: 'elevenlabs=ElevenLabs',
  ai_machine_learning: 'openai=OpenAI,anthropic,huggingface=Hugging Face,gemini,mem0=Mem0,perplexityai=Perplexity',
  productivity_project_management:
    'notion,linear,jira,asana,trello,clickup=ClickUp,monday,basecamp,todoist,evernote,coda,confluence,googletasks=Google Tasks,googlesheets=Google Sheets,googleforms=Google Forms,airtable,miro,wrike',
  communication:
    'slack,gmail,outlook,microsoft_teams=Microsoft Teams,zoom,telegram,whatsapp=WhatsApp,discordbot=Discord,intercom,googlemeet=Google Meet,twilio,sendgrid=SendGrid,loom',
  crm_sales_support: 'hubspot=HubSpot,salesforce,pipedrive,zendesk,frontapp=Front,zoho,apollo',
  marketing_social:
    'mailchimp,brevo,linkedin=LinkedIn,linkedin_messages=LinkedIn Messages,instagram,facebook,tiktok=TikTok,pinterest,reddit,twitter=X,semrush,google_analytics=Google Analytics,segment',
  search_web_data: 'firecrawl,tavily,exa,serpapi=SerpApi,google_maps=Google Maps,hackernews=Hacker News,algolia',
  analytics_data:
    'posthog=PostHog,mixpanel,amplitude,metabase,tableau,snowflake,bigquery=BigQuery,databricks,mongodb=MongoDB,mysql=MySQL,postgresql=PostgreSQL,redis,supabase,neon',
  developer_tools_devops:
    'github=GitHub,gitlab=GitLab,bitbucket,sentry,datadog,grafana,pagerduty=PagerDuty,vercel,netlify,cloudflare,heroku,digitalocean=DigitalOcean,circleci=CircleCI,firebase,retool',
  documents_files:
    'googledrive=Google Drive,googledocs=Google Docs,dropbox,box,one_drive=OneDrive,docusign=DocuSign,googlephotos=Google Photos,obsidian',
  design_creative: 'figma,canvas,webflow,wordpress=WordPress,contentful,googleslides=Google Slides',
  finance_accounting: 'stripe,quickbooks=QuickBooks,xero,paypal=PayPal,square',
  ecommerce: 'shopify,woocommerce=WooCommerce',
  scheduling_booking: 'googlecalendar=Google Calendar,calendly,cal=Cal.com,eventbrite',
  hr_recruiting: 'gusto,greenhouse',
  workflow_automation: 'zapier,typeform,surveymonkey=SurveyMonkey',
  media_entertainment: 'youtube=YouTube,spotify',
  security_identity: 'okta',
  apps: 'granola_mcp=Granola,mossgrange,toggl',
}

const reviewed = new Set(
  'googlesheets notion granola_mcp gmail googlecalendar googledrive linear jira posthog outlook discordbot'.split(' '),
)

/** The long tail of a real catalogue: nobody knows these, and they have no logo. */
const tail: Readonly<Record<string, string>> = {
  generative_media: 'Studio',
  ai_machine_learning: 'Models',
  productivity_project_management: 'Tasks',
  communication: 'Chat',
  crm_sales_support: 'CRM',
  marketing_social: 'Campaigns',
  search_web_data: 'Crawler',
  analytics_data: 'Metrics',
  developer_tools_devops: 'Deploy',
  documents_files: 'Files',
  design_creative: 'Canvas',
  finance_accounting: 'Ledger',
  ecommerce: 'Shop',
  scheduling_booking: 'Bookings',
  hr_recruiting: 'People',
  workflow_automation: 'Flows',
  media_entertainment: 'Radio',
  education: 'Academy',
  security_identity: 'Vault',
  apps: 'Bridge',
}
const makers =
  'Amber Birch Cobalt Delta Ember Fjord Granite Harbour Iris Juniper Kelp Lumen Marble Nimbus Opal Pebble'.split(' ')

const entry = (section: string, toolkit: string, name: string): CatalogApp => ({
  toolkit,
  name,
  can_create_account: true,
  disabled_reason: null,
  certification: reviewed.has(toolkit) ? 'preview' : 'listed',
  agent_tools: true,
  catalog_section: section,
})

/** Several hundred apps. */
export function createAppCatalog(): CatalogApp[] {
  const famous = Object.entries(known).flatMap(([section, apps]) =>
    apps.split(',').map((app) => {
      const [toolkit = '', name = toolkit[0]!.toUpperCase() + toolkit.slice(1)] = app.split('=')
      return entry(section, toolkit, name)
    }),
  )
  const others = Object.entries(tail).flatMap(([section, word]) =>
    makers.map((maker) => ({
      ...entry(section, `${maker}_${word}`.toLowerCase(), `${maker} ${word}`),
      description: `${word} by ${maker}, for teams that work with agents.`,
    })),
  )
  const catalog = [...famous, ...others]
  const change = (toolkit: string, changes: Partial<CatalogApp>) =>
    Object.assign(
      catalog.find((app) => app.toolkit === toolkit)!,
      changes,
    )
  change('okta', { disabled_reason: 'Okta is being updated. Try again tomorrow.' })
  change('gusto', { can_create_account: false })
  return catalog
}

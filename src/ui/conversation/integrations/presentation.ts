import { toolkitName } from './logo-url.ts'

export interface IntegrationPresentation {
  readonly category: string
  readonly description: string
}

/** What the best-known apps are for. */
const presentations: Readonly<Record<string, readonly [category: string, description: string]>> = {
  mossgrange: ['Publishing', 'Publish pages, read spaces, and collaborate through Mossgrange.'],
  slack: ['Messaging', 'Team conversations and channels.'],
  gmail: ['Email', 'Email and conversations.'],
  notion: ['Knowledge', 'Docs, wikis, and shared knowledge.'],
  linear: ['Project management', 'Issues, projects, and planning.'],
  github: ['Developer tools', 'Code, issues, and pull requests.'],
  googlecalendar: ['Calendar', 'Calendars, events, and scheduling.'],
  googledrive: ['File storage', 'Files and shared folders.'],
  googlesheets: ['Spreadsheets', 'Spreadsheets and structured data.'],
  outlook: ['Email & calendar', 'Email, contacts, and calendars.'],
  posthog: ['Analytics', 'Product analytics and insights.'],
  granola_mcp: ['Meeting notes', 'Meeting notes and context.'],
  jira: ['Project management', 'Issues and project tracking.'],
  discordbot: ['Messaging', 'Community conversations and channels.'],
  discord: ['Messaging', 'Community conversations and channels.'],
  supabase: ['Databases', 'Databases and backend services.'],
  perplexityai: ['Research', 'Research and web answers.'],
  twitter: ['Social media', 'Posts and social conversations.'],
  googledocs: ['Documents', 'Documents and collaboration.'],
  hubspot: ['CRM', 'Customer relationships and sales.'],
  airtable: ['Spreadsheets', 'Tables, records, and workflows.'],
  serpapi: ['Search', 'Search engine results.'],
  firecrawl: ['Web data', 'Web crawling and content.'],
  tavily: ['Research', 'Web search and research.'],
  youtube: ['Video', 'Videos, channels, and playlists.'],
  slackbot: ['Messaging', 'Team conversations and channels.'],
  canvas: ['Education', 'Courses and learning materials.'],
  bitbucket: ['Developer tools', 'Repositories and code collaboration.'],
  googletasks: ['Task management', 'Task lists and to-dos.'],
  figma: ['Design', 'Design files and collaboration.'],
  reddit: ['Communities', 'Communities and discussions.'],
  cal: ['Scheduling', 'Bookings and scheduling.'],
  wrike: ['Project management', 'Projects and work management.'],
  exa: ['Search', 'Web search and discovery.'],
  sentry: ['Monitoring', 'Errors and application monitoring.'],
  snowflake: ['Data & analytics', 'Data warehousing and analytics.'],
  hackernews: ['News', 'Technology news and discussions.'],
  elevenlabs: ['Audio & voice', 'AI audio and voice.'],
  microsoft_teams: ['Messaging', 'Team chat and collaboration.'],
  asana: ['Project management', 'Projects, tasks, and teamwork.'],
  peopledatalabs: ['Business data', 'People and company data.'],
  shopify: ['Commerce', 'Stores, products, and orders.'],
  linkedin_messages: ['Messaging', 'Read LinkedIn conversations and send messages.'],
  linkedin: ['Social media', 'Professional networks and profiles.'],
  google_maps: ['Maps & places', 'Places, maps, and directions.'],
  one_drive: ['File storage', 'Files and cloud storage.'],
  docusign: ['Documents', 'Documents and e-signatures.'],
  salesforce: ['CRM', 'Customer relationships and sales.'],
  calendly: ['Scheduling', 'Meetings and scheduling.'],
  trello: ['Project management', 'Boards, lists, and cards.'],
  apollo: ['Sales', 'Sales intelligence and contacts.'],
  semrush: ['Marketing', 'Search and marketing analytics.'],
  mem0: ['AI memory', 'Memory and context for AI.'],
  neon: ['Databases', 'Serverless Postgres databases.'],
}

export function integrationPresentation(toolkit: string): IntegrationPresentation | null {
  const name = toolkitName(toolkit)
  if (!Object.hasOwn(presentations, name)) return null
  const [category, description] = presentations[name]!
  return { category, description }
}

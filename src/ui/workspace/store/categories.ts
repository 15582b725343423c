import type { CatalogEntry } from '#ui/state/api/records.ts'

export interface StoreCategory {
  readonly key: string
  readonly title: string
  readonly description: string
}

const category = (key: string, title: string, description: string): StoreCategory => ({ key, title, description })

/** The sections of the catalogue, in their order. The last one takes what has no other. */
const storeCategories: readonly StoreCategory[] = [
  category('generative_media', 'Generative media', 'Create and transform images, video, and audio.'),
  category(
    'ai_machine_learning',
    'AI & machine learning',
    'Models, assistants, speech, and machine learning platforms.',
  ),
  category('productivity_project_management', 'Productivity', 'Tasks, docs, project planning, and everyday workflows.'),
  category('communication', 'Communication', 'Email, chat, messaging, and calls.'),
  category('crm_sales_support', 'Sales & support', 'CRM, sales outreach, and customer support.'),
  category('marketing_social', 'Marketing & social', 'Campaigns, ads, social media, and SEO.'),
  category('search_web_data', 'Search & web data', 'Search the web, crawl websites, and look up data.'),
  category('analytics_data', 'Analytics & databases', 'Analytics, reporting, databases, and warehouses.'),
  category('developer_tools_devops', 'Developer tools', 'Code, infrastructure, deployment, and monitoring.'),
  category('documents_files', 'Documents & files', 'File storage, documents, PDFs, and e-signatures.'),
  category('design_creative', 'Design & creative', 'Design, presentations, images, and websites.'),
  category('finance_accounting', 'Finance & accounting', 'Payments, invoices, accounting, and banking.'),
  category('ecommerce', 'E-commerce', 'Stores, orders, products, and shipping.'),
  category('scheduling_booking', 'Scheduling', 'Calendars, bookings, and appointments.'),
  category('hr_recruiting', 'HR & recruiting', 'People, payroll, hiring, and candidates.'),
  category('workflow_automation', 'Automation', 'Workflows, webhooks, and automation platforms.'),
  category('media_entertainment', 'Media & entertainment', 'Video, music, podcasts, events, and games.'),
  category('education', 'Education', 'Courses, learning, and classrooms.'),
  category('security_identity', 'Security & identity', 'Passwords, identity, compliance, and threat data.'),
  category('apps', 'Other apps', 'More connections for your agents’ work.'),
]
const lastCategory = storeCategories.at(-1)!

export function groupByStoreCategory(
  entries: readonly CatalogEntry[],
): readonly (StoreCategory & { readonly entries: readonly CatalogEntry[] })[] {
  const known = new Set(storeCategories.map(({ key }) => key))
  const groups = Map.groupBy(entries, ({ catalog_section: section = '' }) =>
    known.has(section) ? section : lastCategory.key,
  )
  return storeCategories.flatMap((each) => {
    const members = groups.get(each.key)
    return members ? [{ ...each, entries: members }] : []
  })
}

const popularToolkits = [
  'googlesheets',
  'notion',
  'granola_mcp',
  'gmail',
  'googlecalendar',
  'googledrive',
  'linear',
  'jira',
  'posthog',
  'outlook',
  'discordbot',
]

const popularity = ({ toolkit }: CatalogEntry): number => {
  const place = popularToolkits.indexOf(toolkit)
  return place < 0 ? popularToolkits.length : place
}

/** The reviewed apps, the best-known first. Slack and GitHub stand among the organization's own connections. */
export const popularProviders = (entries: readonly CatalogEntry[]): CatalogEntry[] =>
  entries
    .filter(({ toolkit, certification }) => certification === 'preview' && toolkit !== 'slack' && toolkit !== 'github')
    .toSorted((one, other) => popularity(one) - popularity(other))

/** The organization's own apps, whose settings are on the web. */
export const organizationApps = [
  { key: 'slack', name: 'Slack', description: 'Connect your Slack workspace to Quillmar.' },
  {
    key: 'github',
    name: 'GitHub',
    description: 'Work with repositories, pull requests and issues through your agents.',
  },
  { key: 'gitlab', name: 'GitLab', description: 'Connect repositories and test merge requests.' },
] as const

export type OrganizationApp = (typeof organizationApps)[number]

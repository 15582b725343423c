/** What people can ask of an agent that uses the app. */
const prompts: Readonly<Record<string, readonly string[]>> = {
  linear: ['Summarize my open Linear issues', 'Create a Linear issue for what we just discussed'],
  gmail: ['Summarize today’s unread email', 'Draft a reply to my latest email'],
  notion: ['Find our Notion page about onboarding', 'Add today’s notes to a Notion page'],
  github: ['List pull requests waiting for my review', 'Summarize this week’s new GitHub issues'],
  googlecalendar: ['What’s on my calendar tomorrow?', 'Find a free hour this week'],
  googledrive: ['Find the latest planning doc in Drive'],
  googlesheets: ['Summarize the numbers in our metrics sheet'],
  outlook: ['Summarize today’s unread email', 'What meetings do I have tomorrow?'],
  posthog: ['How did signups trend this week?'],
  granola_mcp: ['Summarize my last meeting'],
  jira: ['List my open Jira tickets'],
}

export const tryAskingPrompts = (toolkit: string): readonly string[] =>
  Object.hasOwn(prompts, toolkit) ? prompts[toolkit]! : []

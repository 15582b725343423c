const command = (source: string, name: string, title: string, description: string) => ({
  source,
  name,
  display_name: title,
  description,
  skill_model_visible: source === 'skill',
})

/** What the composer offers after a slash or a dollar sign. */
export const commands = [
  command('native', 'stop', 'Stop', 'Stop what the agent is doing'),
  command('native', 'usage', 'Usage', 'Show what this conversation has used'),
  command('skill', 'refund-check', 'Refund check', 'Match refunds to bank lines and list what is left'),
  command('skill', 'release-report', 'Release report', 'Compare the last release with the one before it'),
  command('skill', 'guest-letter', 'Guest letter', 'Write to guests in the voice of the company'),
]

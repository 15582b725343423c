const capitalized = (word: string) => word.charAt(0).toUpperCase() + word.slice(1)

/** The name that people know a model by: `anthropic/claude-sonnet-4-5` reads "Claude Sonnet 4.5". */
export function modelLabel(modelId: string): string {
  const words: string[] = []
  for (const part of modelId
    .slice(modelId.lastIndexOf('/') + 1)
    .split('-')
    .filter(Boolean)) {
    const last = words.at(-1)
    if (last !== undefined && /^\d+$/.test(part) && /\d$/.test(last)) words.push(`${words.pop()}.${part}`)
    else if (part.toLowerCase() === 'gpt') words.push('GPT')
    else if (last === 'GPT' && /^\d/.test(part)) words.splice(-1, 1, `GPT-${part}`)
    else words.push(capitalized(part))
  }
  return words.join(' ')
}

const names = ['PATH', 'HOME', 'USER', 'LOGNAME', 'SHELL', 'LANG', 'LC_ALL', 'TMPDIR']

/** What a command for an agent may see of our environment: the shell of a developer holds keys. */
export const commandEnvironment = (environment: NodeJS.ProcessEnv): NodeJS.ProcessEnv =>
  Object.fromEntries(names.filter((name) => environment[name]).map((name) => [name, environment[name]]))

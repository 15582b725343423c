const homeFolder = /^(?:\/(?:Users|home)\/[^/]+|[a-z]:[\\/]Users[\\/][^\\/]+)(?=[\\/]|$)/i

/** Shortens the folder of any person to "~". The path may come from another computer. */
export function homeShortPath(path: string): string {
  return path.replace(homeFolder, '~')
}

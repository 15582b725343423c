import { dequal } from 'dequal/lite'
import type { ProjectVisibility } from '#ui/state/api/device-records.ts'

/** What the person wants. Its version is that of the newest record when it is sent. */
export type ProjectsWish = Omit<ProjectVisibility, 'version'>

export const projectFolderPlaceholders: Readonly<Record<string, string>> = {
  darwin: '/Users/you/Projects',
  win32: 'C:/Users/you/Projects',
  linux: '/home/you/Projects',
}

export const folderNameOf = (path: string): string => path.split(/[/\\]/).findLast(Boolean) ?? path

/** Null when nothing changes. Folders that were chosen before all were offered come back. */
export function withFolders({ mode, folders }: ProjectsWish, paths: readonly string[]): ProjectsWish | null {
  const added = paths.filter((path) => !folders.includes(path))
  return added.length > 0 || mode === 'all' ? { mode: 'selected', folders: [...folders, ...added] } : null
}

export const holdsWish = (saved: ProjectVisibility | undefined, { mode, folders }: ProjectsWish): boolean =>
  saved?.mode === mode && dequal(saved.folders, folders)

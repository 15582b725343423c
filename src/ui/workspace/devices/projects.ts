import { dequal } from 'dequal/lite'
import type { ProjectVisibility } from '#ui/state/api/device-records.ts'

export type Projects = Omit<ProjectVisibility, 'version'>

/** What the person wants. It is applied to the newest record, and so keeps what somebody else has changed. */
export type ProjectsChange = (projects: Projects) => Projects

export const applied = (changes: readonly ProjectsChange[], { mode, folders }: Projects): Projects =>
  changes.reduce<Projects>((projects, change) => change(projects), { mode, folders })

export const changesNothing = (changes: readonly ProjectsChange[], { mode, folders }: Projects): boolean =>
  dequal(applied(changes, { mode, folders }), { mode, folders })

export const projectFolderPlaceholders: Readonly<Record<string, string>> = {
  darwin: '/Users/you/Projects',
  win32: 'C:/Users/you/Projects',
  linux: '/home/you/Projects',
}

export const folderNameOf = (path: string): string => path.split(/[/\\]/).findLast(Boolean) ?? path

/** Folders that were chosen before all were offered come back. */
export const withFolders =
  (paths: readonly string[]): ProjectsChange =>
  ({ folders }) => ({ mode: 'selected', folders: [...folders, ...paths.filter((path) => !folders.includes(path))] })

/** The same folder may be there twice. */
export const withoutFolder =
  (path: string): ProjectsChange =>
  ({ mode, folders }) => {
    const place = folders.indexOf(path)
    return { mode, folders: folders.filter((_, index) => index !== place) }
  }

export const withMode =
  (mode: Projects['mode']): ProjectsChange =>
  ({ folders }) => ({ mode, folders })

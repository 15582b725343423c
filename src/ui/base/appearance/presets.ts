export interface ThemePalette {
  readonly accent: string
  readonly background: string
  readonly foreground: string
  readonly sidebar: string
}

export type PaletteField = keyof ThemePalette
export type Scheme = 'light' | 'dark'

export interface Theme {
  readonly id: string
  readonly name: string
  readonly light: ThemePalette
  readonly dark: ThemePalette
}

export const paletteFields: readonly PaletteField[] = ['accent', 'background', 'foreground', 'sidebar']

const palette = (accent: string, background: string, foreground: string, sidebar: string): ThemePalette => ({
  accent,
  background,
  foreground,
  sidebar,
})

export const defaultTheme: Theme = {
  id: 'quillmar',
  name: 'Quillmar',
  light: palette('#f1f93b', '#fafafa', '#242424', '#f5f5f5'),
  dark: palette('#f1f93b', '#171717', '#eeeeee', '#202020'),
}

export const themePresets: readonly Theme[] = [
  defaultTheme,
  {
    id: 'plain',
    name: 'Plain',
    light: palette('#242424', '#ffffff', '#242424', '#f7f7f7'),
    dark: palette('#eeeeee', '#141414', '#eeeeee', '#1d1d1d'),
  },
  {
    id: 'rose-pine',
    name: 'Rosé Pine',
    light: palette('#b4637a', '#faf4ed', '#575279', '#f2e9e1'),
    dark: palette('#ebbcba', '#191724', '#e0def4', '#1f1d2e'),
  },
  {
    id: 'catppuccin',
    name: 'Catppuccin',
    light: palette('#8839ef', '#eff1f5', '#4c4f69', '#e6e9ef'),
    dark: palette('#cba6f7', '#1e1e2e', '#cdd6f4', '#181825'),
  },
  {
    id: 'tokyo-night',
    name: 'Tokyo Night',
    light: palette('#34548a', '#e1e2e7', '#343b58', '#d5d6db'),
    dark: palette('#7aa2f7', '#1a1b26', '#c0caf5', '#16161e'),
  },
]

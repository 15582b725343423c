/**
 * The diagram package must know its colours when it draws, the application's change with its theme. So it draws with
 * stand-ins, which then give way to the application's variables.
 */
const standIns = {
  '01': 'var(--color-fg)',
  '02': 'var(--color-fg-muted)',
  '03': 'var(--color-line)',
  '04': 'var(--color-surface)',
  '05': 'var(--color-bg)',
  '06': 'transparent',
  '11': 'var(--agent-chart-1)',
  '12': 'var(--agent-chart-2)',
  '13': 'var(--agent-chart-3)',
  '14': 'var(--agent-chart-4)',
  '15': 'var(--agent-chart-5)',
  '16': 'var(--agent-chart-6)',
}

const standIn = (code: keyof typeof standIns) => `#0f00${code}`
const tokens = new Map(Object.entries(standIns))

const [fg, muted, line, surface, bg, none] = (['01', '02', '03', '04', '05', '06'] as const).map(standIn)
const charts = (['11', '12', '13', '14', '15', '16'] as const).map(standIn)

const withColour = (colour: string | undefined, ...names: string[]) =>
  Object.fromEntries(names.map((name) => [name, colour]))

export const diagramThemeVariables = {
  fontFamily: 'var(--font-sans)',
  fontSize: '13px',
  ...withColour(bg, 'background', 'clusterBkg', 'edgeLabelBackground', 'sequenceNumberColor'),
  ...withColour(bg, 'pieSectionTextColor', 'pieStrokeColor'),
  ...withColour(surface, 'primaryColor', 'secondaryColor', 'tertiaryColor', 'mainBkg', 'actorBkg'),
  ...withColour(surface, 'activationBkgColor', 'labelBoxBkgColor', 'noteBkgColor'),
  ...withColour(line, 'primaryBorderColor', 'secondaryBorderColor', 'tertiaryBorderColor', 'nodeBorder'),
  ...withColour(line, 'actorBorder', 'activationBorderColor', 'labelBoxBorderColor', 'noteBorderColor'),
  ...withColour(line, 'actorLineColor', 'clusterBorder', 'pieOuterStrokeColor'),
  ...withColour(muted, 'lineColor', 'signalColor'),
  ...withColour(fg, 'textColor', 'primaryTextColor', 'secondaryTextColor', 'tertiaryTextColor', 'nodeTextColor'),
  ...withColour(fg, 'actorTextColor', 'signalTextColor', 'labelTextColor', 'loopTextColor', 'noteTextColor'),
  ...withColour(fg, 'titleColor', 'pieTitleTextColor', 'pieLegendTextColor'),
  ...Object.fromEntries(Array.from({ length: 12 }, (_, index) => [`pie${index + 1}`, charts[index % charts.length]])),
  pieOpacity: '1',
  pieTitleTextSize: '23px',
  pieSectionTextSize: '20px',
  pieLegendTextSize: '20px',
  xyChart: {
    backgroundColor: none,
    titleColor: fg,
    ...withColour(muted, 'xAxisTitleColor', 'xAxisLabelColor', 'yAxisTitleColor', 'yAxisLabelColor'),
    ...withColour(line, 'xAxisTickColor', 'xAxisLineColor', 'yAxisTickColor', 'yAxisLineColor'),
    plotColorPalette: charts.join(', '),
  },
}

/** Puts the application's colours in the place of the stand-ins. */
export function applyThemeColours(svg: string): string {
  return svg
    .replace(/#0f00([\da-f]{2})(?![\da-f])/gi, (found, code: string) => tokens.get(code) ?? found)
    .replace(
      /rgba?\(\s*15\s*,\s*0\s*,\s*(\d{1,3})\s*(?:,\s*([\d.]+)\s*)?\)/g,
      (found, blue: string, alpha: string | undefined) => {
        const token = tokens.get(Number(blue).toString(16).padStart(2, '0'))
        if (!token) return found
        const opacity = alpha === undefined ? 1 : Number(alpha)
        return opacity < 1 ? `color-mix(in srgb, ${token} ${Math.round(opacity * 100)}%, transparent)` : token
      },
    )
}

export const shownThemeIsDark = (theme: string): boolean =>
  theme === 'dark' || (theme === 'system' && matchMedia('(prefers-color-scheme: dark)').matches)

export function applyTheme(theme: string): void {
  document.documentElement.dataset.theme = shownThemeIsDark(theme) ? 'dark' : 'light'
}

// Drawings (SVG) that another program made, perhaps from a stranger's library: nothing in them may act as the page.

const SVG = 'http://www.w3.org/2000/svg'
const ELEMENTS = new Set('svg g defs use path rect line polyline polygon circle ellipse text tspan'.split(' '))
const ATTRIBUTES = new Set(
  'viewBox width height x y x1 y1 x2 y2 cx cy r rx ry d points transform fill fill-rule stroke stroke-width'.split(' '),
)

/** The drawing without all that is not drawn. Its ids begin with `name`, so that several can stand in one page. */
export function readDrawing(text: string, name: string): Element | null {
  const drawing = new DOMParser().parseFromString(text, 'image/svg+xml')
  for (const element of drawing.querySelectorAll('*')) {
    if (element.namespaceURI !== SVG || !ELEMENTS.has(element.localName)) element.remove()
    for (const attribute of element.getAttributeNames()) {
      const value = element.getAttribute(attribute)!
      if (attribute === 'id') element.id = name + value
      else if (/^(xlink:)?href$/.test(attribute) && value.startsWith('#'))
        element.setAttribute(attribute, `#${name}${value.slice(1)}`)
      else if (!ATTRIBUTES.has(attribute)) element.removeAttribute(attribute)
    }
  }
  return drawing.documentElement as Element | null
}

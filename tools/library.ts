// The reference library: a `.bib` text as a researcher's would be after many years, the same for the same size.

const FAMILIES =
  "Smith,M{\\\"u}ller,Garc{\\'\\i}a,Nov{\\'a}k,Kowalski,Rossi,Dupont,Lindstr{\\\"o}m,Tanaka,Chen,Okafor,Silva,{\\O}sterg{\\aa}rd,van der Berg,de la Cruz,Ivanov,Haddad,Nguyen,Papadopoulos,Kim,Jones,Weber,Moreau,Horv{\\'a}th".split(
    ',',
  )
const GIVEN =
  "Anna,Jos{\\'e},Maria L.,Peter,Ren{\\'e}e,Wei,Aiko,S. J.,Omar,Ingrid,Paul-Henri,Chlo{\\\"e},Tom{\\'a}{\\v s},Ravi,Elena,John".split(
    ',',
  )
const WORDS =
  'percolation,network,threshold,random,model,of,the,in,a,and,lattice,quantum,dynamics,graph,neural,evidence,for,protein,folding,analysis,statistical,measurement,on,large,systems,critical,exponents,scaling,inference,Bayesian,estimation,climate,ocean,circulation,genome,expression,regulation,memory,cortex,attention,language,grammar,semantics,market,policy,growth,stability,transition,phase,complex,adaptive,learning,deep,structure,function,evolution,species,diversity,patterns,communities'.split(
    ',',
  )
/**
 * Three draws from these 20 syllables allow up to 8,000 made-up words, such as "cormorne".
 */
const SYLLABLES = 'ba,cor,di,el,fa,gen,hi,lu,mor,ne,on,per,qua,ri,sta,tem,ul,ver,xi,zo'.split(',')

const MACROS: [string, string][] = [
  ['prl', 'Physical Review Letters'],
  ['nat', 'Nature'],
  ['jmlr', 'Journal of Machine Learning Research'],
  ['cacm', 'Communications of the {ACM}'],
  ['zphys', 'Zeitschrift f{\\"u}r Physik'],
]
/**
 * Repeats are weights: article fills three of eight places, so about three entries in eight are
 * articles.
 */
const TYPES = ['article', 'article', 'article', 'inproceedings', 'book', 'incollection', 'phdthesis', 'misc']
const MONTHS = 'jan,feb,mar,apr,may,jun,jul,aug,sep,oct,nov,dec'.split(',')

/** Mulberry32: small, fast and the same everywhere. */
function random(seed: number): (below: number) => number {
  // Each call moves the shared seed on, with "| 0" keeping it within 32 bits. The mixed bits are
  // read as unsigned and divided by 2^32, which gives a fraction below 1, so the result is a whole
  // number from 0 to below - 1.
  return below => {
    seed = (seed + 0x6d2b79f5) | 0
    let t = Math.imul(seed ^ (seed >>> 15), 1 | seed)
    t = (t + Math.imul(t ^ (t >>> 7), 61 | t)) ^ t
    return Math.floor((((t ^ (t >>> 14)) >>> 0) / 4294967296) * below)
  }
}

/**
 * One generator with a fixed seed feeds everything, so an added, removed or reordered draw changes
 * all the text after it.
 */
export function makeLibrary(entries: number): string {
  const next = random(20_000)
  // The assertion holds for lists that aren't empty, as the index stays below the length.
  const pick = <T>(list: T[]): T => list[next(list.length)]!
  // Half of a text is made of words that few others have.
  const word = () => (next(2) ? pick(WORDS) : pick(SYLLABLES) + pick(SYLLABLES) + pick(SYLLABLES))
  const words = (count: number) => Array.from({ length: count }, word).join(' ')
  const sentence = (count: number) => words(count).replace(/^./, c => c.toUpperCase())
  const parts = [...MACROS.map(([name, text]) => `@string{${name} = {${text}}}\n`), '\n']
  for (let i = 0; i < entries; i++) {
    const type = pick(TYPES)
    const authors = Array.from({ length: 1 + next(5) }, () => `${pick(FAMILIES)}, ${pick(GIVEN)}`)
    // Years run from 1950 to 2024.
    const year = 1950 + next(75)
    const first = 1 + next(900)
    // next(n) is 0 about once in n draws, so one title in six gets the formula and one in nine the
    // braced word. Titles have 4 to 11 words before these. Months stand without braces because
    // BibTeX styles predefine their short names.
    const fields = [
      `author = {${authors.join(' and ')}}`,
      `title = {${sentence(4 + next(8))}${next(6) ? '' : ' with $\\alpha_{c} \\leq 1$'}${next(9) ? '' : ' {DNA}'}}`,
      `year = {${year}}`,
      `month = ${pick(MONTHS)}`,
      `keywords = {${Array.from({ length: 1 + next(4) }, () => pick(WORDS)).join(', ')}}`,
      `doi = {10.${1000 + next(9000)}/quire.${i}}`,
      `url = {https://example.org/papers/${year}/${i}_full}`,
      `abstract = {${Array.from({ length: 2 + next(3) }, () => sentence(9 + next(10))).join('. ')}.}`,
    ]
    // Two journals in three are macro names, left unbraced so that they resolve; the rest are
    // invented names in braces. The last page is 1 to 30 above the first, so a range always
    // ascends. Types other than article and book get a booktitle.
    if (type === 'article')
      fields.push(
        `journal = ${next(3) ? MACROS[next(MACROS.length)]![0] : `{Journal of ${words(2)}}`}`,
        `volume = {${1 + next(120)}}`,
        `pages = {${first}--${first + 1 + next(30)}}`,
      )
    else if (type === 'book') fields.push(`publisher = {${pick(FAMILIES)} {\\&} Sons}`)
    else fields.push(`booktitle = {Proceedings of the ${year} Conference on ${words(2)}}`)
    if (!next(4)) fields.push(`rating = {${1 + next(5)}}`)
    // The key lies between k0 and the last entry's, so the link has a target in this text,
    // possibly the entry itself.
    if (!next(5)) fields.push(`annote = {See [[k${next(entries)}]] and $x^2$ \\% of it.}`)
    parts.push(`@${type}{k${i},\n\t${fields.join(',\n\t')}}\n\n`)
  }
  return parts.join('')
}

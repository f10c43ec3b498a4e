/*
 * Describes what the contributor makes, and how strongly buyers want each subject through the
 * year. The file generator draws three subjects, asks getDemand about a week some time ahead and
 * keeps the one in greatest demand. It then builds a title from a motif, a setting and a detail,
 * and takes the light from the chosen setting. The title's words come first among the keywords,
 * followed by the subject's own and some of the common ones. The lists are built once, when the
 * module loads, and several subjects share the same list objects, so they must be treated as
 * read-only.
 */
import type { Light, Scene } from '../pictures.ts';

/** Something that the contributor photographs, films or draws again and again. */
export interface Subject {
  /** Begins the names of its files. */
  name: string;
  /**
   * Not unique: Christmas lights, the New Year party and abstract bokeh all use 'lights'. To tell
   * subjects apart, use the name.
   */
  scene: Scene;
  /** A title is one of these with one of the settings. */
  motifs: string[];
  /**
   * From the phrase in the title to the light of the file. Both are taken from the same entry, so
   * a title that says 'at sunset' comes with the light 'sunset'. A phrase has its light only
   * within its subject: 'with copy space' is 'noon' indoors but 'night' for Christmas lights.
   */
  settings: Record<string, Light>;
  /** Closes the title: where it is, or how it was taken. */
  details: string[];
  /**
   * May repeat words of the titles, since duplicates are dropped when the lists are joined.
   * 'Alpine valley at sunrise, Norway' yields alpine, valley, sunrise and norway, and the 'valley'
   * from this list isn't added again. Short words such as 'ski' or 'ice' survive here, while words
   * under four letters are left out when they come from the title.
   */
  keywords: string[];
  /** The month in which buyers want it most, 1 to 12; null: all year. */
  peakMonth: number | null;
  /** Also made as vector and illustration. */
  isDrawn?: boolean;
}

/**
 * Several phrases lead to the same light, which is why the phrase is the key. Night has one phrase
 * of seven, the other three lights have two each.
 */
const OUTDOORS: Record<string, Light> = {
  'at sunrise': 'dawn', 'in the morning mist': 'dawn', 'under a clear sky': 'noon', 'on a bright day': 'noon',
  'at sunset': 'sunset', 'in golden evening light': 'sunset', 'under the stars': 'night',
};
/**
 * Has no night, and three of its five phrases mean noon.
 */
const INDOORS: Record<string, Light> = {
  'on a wooden table': 'noon', 'seen from above': 'noon', 'with copy space': 'noon', 'beside a window': 'dawn',
  'in warm evening light': 'sunset',
};

/**
 * The details of the two forest subjects as well. Like all the lists of places, it feeds the
 * keywords through the title: 'New Zealand' leaves only 'zealand', because 'new' is too short.
 */
const MOUNTAINS = ['Norway', 'Switzerland', 'Austria', 'Slovenia', 'Scotland', 'Canada', 'New Zealand', 'Patagonia'];
const COUNTRYSIDE = ['Tuscany', 'Provence', 'Moravia', 'Burgundy', 'Andalusia', 'Bavaria'];
const COASTS = ['Portugal', 'Croatia', 'Greece', 'Brittany', 'California', 'Ireland'];
const TROPICS = ['Thailand', 'Maldives', 'Seychelles', 'Philippines', 'Mauritius'];
/**
 * 'Oman' and 'Utah' have just the four letters that a title word needs to become a keyword.
 */
const DESERTS = ['Morocco', 'Namibia', 'Oman', 'Utah', 'Jordan'];
const CITIES = ['Rotterdam', 'Chicago', 'Singapore', 'Frankfurt', 'Vancouver', 'Sydney'];
/**
 * For subjects without a place: these say how the picture looks. Here too the words end up among
 * the keywords, so 'soft focus' adds 'soft' and 'focus'.
 */
const BACKDROPS = ['soft focus', 'wide banner', 'close-up', 'card template', 'warm tones', 'blurred edges'];
/**
 * The counterpart for food and desks. A hyphen keeps 'close-up' together as one keyword, whereas
 * 'flat lay' adds only 'flat'.
 */
const STYLES = ['close-up', 'flat lay', 'minimal style', 'soft focus', 'wide banner', 'rustic style', 'high angle'];

/**
 * Subjects are drawn from this list with a seeded generator, so adding, removing or moving an
 * entry can change the files that a seed gives. The lists of settings and details above have to be
 * declared before it, because they are read while it is being built; words() may stand at the end,
 * since function declarations are hoisted.
 */
export const SUBJECTS: Subject[] = [
  {
    name: 'alpine-valley', scene: 'hills', peakMonth: 7, details: MOUNTAINS,
    settings: OUTDOORS,
    motifs: ['Alpine valley', 'Mountain lake', 'Hiking trail above the valley', 'Granite peaks', 'Wooded slopes'],
    keywords: words('mountain alps valley hiking nature landscape travel outdoors trail summer adventure panorama'),
  },
  {
    name: 'snowy-ridge', scene: 'snow', peakMonth: 1, details: MOUNTAINS,
    settings: OUTDOORS,
    motifs: ['Snowy mountain ridge', 'Frozen lake', 'Winter hut below the peaks', 'Ski slope', 'Fresh tracks'],
    keywords: words('winter snow mountain cold ice frost ski season landscape nature white holiday'),
  },
  {
    name: 'vineyard', scene: 'hills', peakMonth: 9, details: COUNTRYSIDE,
    settings: OUTDOORS,
    motifs: ['Vineyard on rolling hills', 'Rows of ripe grapes', 'Country road between vineyards', 'Old winery'],
    keywords: words('vineyard wine grape harvest agriculture hills countryside farm autumn rural travel winery'),
  },
  {
    name: 'ocean-sunset', scene: 'sea', peakMonth: 7, details: COASTS,
    settings: { 'at sunset': 'sunset', 'at sunrise': 'dawn', 'on a calm night': 'night' },
    motifs: ['Calm ocean', 'Gentle waves on the shore', 'Sailing boat on the horizon', 'Lonely pier'],
    keywords: words('ocean sea sunset water horizon waves summer vacation sky coast relax travel'),
  },
  {
    name: 'tropical-beach', scene: 'beach', peakMonth: 6, details: TROPICS,
    settings: { 'from above': 'noon', 'on a bright day': 'noon', 'in the evening': 'sunset' },
    motifs: ['Tropical beach', 'Turquoise lagoon', 'White sand and clear water', 'Island with palm trees'],
    keywords: words('beach tropical island aerial sand turquoise water paradise vacation travel summer drone'),
  },
  {
    name: 'city-skyline', scene: 'skyline', peakMonth: null, details: CITIES,
    settings: { 'at night': 'night', 'at blue hour': 'dawn', 'at sunset': 'sunset', 'on a clear day': 'noon' },
    motifs: ['City skyline', 'Office towers', 'Harbour district', 'Old bridge and skyline', 'Busy crossing'],
    keywords: words('city skyline urban architecture building night downtown business travel street tower lights'),
  },
  {
    name: 'autumn-forest', scene: 'autumn', peakMonth: 10, details: MOUNTAINS,
    settings: OUTDOORS,
    motifs: ['Autumn forest', 'Path covered with leaves', 'Golden beech trees', 'Mushrooms on a mossy log'],
    keywords: words('autumn forest fall leaves tree orange nature season october path golden woodland'),
  },
  {
    name: 'forest-path', scene: 'forest', peakMonth: null, details: MOUNTAINS,
    settings: OUTDOORS,
    motifs: ['Misty forest', 'Sun rays between tall trees', 'Stream in a green forest', 'Fern-covered forest floor'],
    keywords: words('forest tree green nature woodland environment path moss mist sunlight wilderness ecology'),
  },
  {
    name: 'desert-dunes', scene: 'dunes', peakMonth: null, details: DESERTS,
    settings: OUTDOORS,
    motifs: ['Desert dunes', 'Footprints in the sand', 'Camel caravan', 'Wind over a sand ridge'],
    keywords: words('desert sand dune dry heat sahara landscape travel adventure wind pattern africa'),
  },
  {
    name: 'hot-air-balloons', scene: 'balloons', peakMonth: 6, details: COUNTRYSIDE, isDrawn: true,
    settings: OUTDOORS,
    motifs: ['Hot air balloons', 'Colourful balloon above the fields', 'Balloon festival', 'Balloons over a valley'],
    keywords: words('balloon hot air flight sky colourful festival adventure travel freedom journey basket'),
  },
  {
    name: 'spring-blossom', scene: 'flower', peakMonth: 4, details: BACKDROPS, isDrawn: true,
    settings: { 'in spring': 'noon', 'after the rain': 'dawn', 'in soft light': 'dawn' },
    motifs: ['Cherry blossom', 'Blooming magnolia', 'Tulips in the garden', 'Wild flowers on a meadow'],
    keywords: words('spring flower blossom bloom garden pink petal easter floral plant april fresh'),
  },
  {
    name: 'sunflower-field', scene: 'flower', peakMonth: 8, details: COUNTRYSIDE,
    settings: OUTDOORS,
    motifs: ['Sunflower field', 'Single sunflower', 'Bee on a sunflower', 'Lavender rows'],
    keywords: words('sunflower field summer yellow agriculture flower bee pollen sunny farm harvest blooming'),
  },
  {
    name: 'christmas-lights', scene: 'lights', peakMonth: 12, details: BACKDROPS, isDrawn: true,
    settings: { 'with copy space': 'night', 'on a dark background': 'night', 'with golden bokeh': 'sunset' },
    motifs: ['Christmas lights', 'Fir branches and glowing candles', 'Christmas market', 'Gifts under the tree'],
    keywords: words('christmas xmas lights holiday decoration december bokeh background winter gift celebration tree'),
  },
  {
    name: 'new-year-party', scene: 'lights', peakMonth: 12, details: BACKDROPS,
    settings: { 'at midnight': 'night', 'with sparkling bokeh': 'night', 'in gold and blue': 'sunset' },
    motifs: ['Fireworks', 'Champagne glasses', 'New Year countdown', 'Confetti and sparklers'],
    keywords: words('new year party fireworks celebration champagne midnight sparkle event festive bokeh glitter'),
  },
  {
    name: 'healthy-bowl', scene: 'salad', peakMonth: 1, details: STYLES,
    settings: INDOORS,
    motifs: ['Healthy salad bowl', 'Fresh vegetables and chickpeas', 'Vegan lunch', 'Avocado and quinoa salad'],
    keywords: words('food healthy salad vegetable vegan diet lunch bowl fresh nutrition organic meal'),
  },
  {
    name: 'pumpkin-soup', scene: 'soup', peakMonth: 10, details: STYLES,
    settings: INDOORS,
    motifs: ['Pumpkin soup', 'Roasted pumpkin with herbs', 'Halloween dinner', 'Thanksgiving table'],
    keywords: words('pumpkin soup autumn halloween thanksgiving food dinner orange vegetable homemade cooking fall'),
  },
  {
    name: 'coffee-cup', scene: 'coffee', peakMonth: 11, details: STYLES, isDrawn: true,
    settings: INDOORS,
    motifs: ['Cup of coffee', 'Cappuccino with latte art', 'Roasted coffee beans', 'Hot chocolate with cinnamon'],
    keywords: words('coffee cup drink cafe breakfast espresso latte hot beans morning caffeine cosy'),
  },
  {
    name: 'citrus-slices', scene: 'citrus', peakMonth: 7, details: STYLES, isDrawn: true,
    settings: { 'on a yellow background': 'noon', 'seen from above': 'noon', 'with mint leaves': 'noon' },
    motifs: ['Orange slices', 'Lemons and limes', 'Fresh lemonade', 'Grapefruit halves'],
    keywords: words('citrus orange lemon fruit summer fresh juice vitamin slice yellow healthy lemonade'),
  },
  {
    name: 'home-office', scene: 'desk', peakMonth: 9, details: STYLES, isDrawn: true,
    settings: INDOORS,
    motifs: ['Laptop and notebook', 'Tidy home office', 'Video call on a laptop', 'Online course'],
    keywords: words('office laptop desk business work computer remote workspace technology home education meeting'),
  },
  {
    name: 'tax-documents', scene: 'desk', peakMonth: 3, details: STYLES,
    settings: INDOORS,
    motifs: ['Tax return and calculator', 'Invoices beside a laptop', 'Household budget', 'Financial charts'],
    keywords: words('finance tax money calculator accounting budget document business bank savings invoice bills'),
  },
  {
    name: 'botanical-leaves', scene: 'leaves', peakMonth: 5, details: BACKDROPS, isDrawn: true,
    settings: { 'on a white background': 'noon', 'in pastel colours': 'dawn', 'as a seamless pattern': 'noon' },
    motifs: ['Monstera leaves', 'Eucalyptus branches', 'Tropical plants', 'Botanical line art'],
    keywords: words('leaf botanical plant tropical pattern monstera decoration design floral wallpaper green'),
  },
  {
    name: 'abstract-bokeh', scene: 'lights', peakMonth: null, details: BACKDROPS, isDrawn: true,
    settings: { 'with copy space': 'night', 'in warm colours': 'sunset', 'in blue and violet': 'night' },
    motifs: ['Abstract lights', 'Blurred city lights', 'Glowing particles', 'Soft gradient background'],
    keywords: words('abstract background bokeh light blur texture wallpaper design glow technology gradient banner'),
  },
];

/** What everybody writes below nearly every file. */
export const COMMON_KEYWORDS = words('beautiful background colour concept natural view closeup nobody horizontal');

/**
 * About 52.18, in the same unit as the week passed to getDemand, which is a fraction counted from
 * 0 on 1 January and not a calendar week number.
 */
const WEEKS_A_YEAR = 365.25 / 7;

/** How much buyers want the subject in a week of the year, 1 on average over the year. */
export function getDemand({ peakMonth }: Subject, weekOfYear: number): number {
  // The average of the seasonal subjects, so that neither sort is favoured over the whole year. A
  // seasonal subject beats this 1 within about nine weeks on either side of its peak and loses to
  // it for the rest of the year.
  if (peakMonth === null) return 1;
  // Taking off 0.6 puts the peak four tenths into the month, near its 13th day. July gives 6.4 /
  // 12 * 52.18, about week 27.8, and January about week 1.7.
  const peakWeek = ((peakMonth - 0.6) / 12) * WEEKS_A_YEAR;
  // 1 at the peak and -1 half a year away. The cosine makes the year a circle, so December counts
  // as close to a peak in January: week 50 is 48.3 weeks after week 1.7, but only 3.9 weeks before
  // the next one, and closeness is still 0.89. A plain difference of weeks would put it at the far
  // end.
  const closeness = Math.cos(((weekOfYear - peakWeek) / WEEKS_A_YEAR) * 2 * Math.PI);
  // Ranges from about 0.32 half a year away to 2.9 at the peak, so no subject ever drops to zero.
  // The exponential makes the season narrow and the rest of the year flat. Over a year it averages
  // about 0.27, and 0.3 + 2.6 * 0.27 is about 1; whoever changes one of the three numbers has to
  // adjust another to keep that average.
  return 0.3 + 2.6 * Math.exp(2.5 * (closeness - 1));
}

/**
 * Lets a list of keywords be written as one line of text, in the order in which they are to
 * appear.
 */
function words(text: string): string[] {
  // Splits at each single space, so a doubled space or one at either end would produce an empty
  // keyword. A keyword can't contain a space: 'hot air' becomes two.
  return text.split(' ');
}

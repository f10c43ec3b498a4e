const LEAST_GAP = 8;

/** Hides the labels below a chart that would touch another one. Where a chart begins and ends is always told. */
export function keepLabelsApart(svg: SVGSVGElement): void {
  for (const group of svg.querySelectorAll('.chart-labels')) {
    const labels = [...group.children];
    const crowded = findCrowded(labels.map(label => label.getBoundingClientRect()));
    labels.forEach((label, index) => label.setAttribute('visibility', crowded[index] ? 'hidden' : 'visible'));
  }
}

/** Which of the boxes give way, seen from the last: it stays, and so does the first one unless the two touch. */
export function findCrowded(boxes: { left: number; right: number }[]): boolean[] {
  const begin = boxes[0]?.right ?? 0;
  let next = Infinity;
  return boxes.toReversed().map(({ left, right }, place) => {
    const isBetween = place > 0 && place < boxes.length - 1;
    const touches = right + LEAST_GAP > next || (isBetween && begin + LEAST_GAP > left);
    // While the page is hidden nothing has a width, and nothing is in the way.
    const isCrowded = right > left && touches;
    if (!isCrowded) next = left;
    return isCrowded;
  }).toReversed();
}

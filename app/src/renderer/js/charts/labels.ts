const LEAST_GAP = 8;

/** Hides the labels below a chart that would touch the next one. The last always shows. */
export function keepLabelsApart(svg: SVGSVGElement): void {
  for (const group of svg.querySelectorAll('.chart-labels')) {
    const labels = [...group.children];
    const crowded = findCrowded(labels.map(label => label.getBoundingClientRect()));
    labels.forEach((label, index) => label.setAttribute('visibility', crowded[index] ? 'hidden' : 'visible'));
  }
}

/** Which of the boxes are too near to the next one that stays, seen from the last. */
export function findCrowded(boxes: { left: number; right: number }[]): boolean[] {
  let next = Infinity;
  return boxes.toReversed().map(({ left, right }) => {
    // While the page is hidden nothing has a width, and nothing is in the way.
    const isCrowded = right > left && right + LEAST_GAP > next;
    if (!isCrowded) next = left;
    return isCrowded;
  }).toReversed();
}

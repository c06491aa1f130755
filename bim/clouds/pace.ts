/// How many points the graphics card draws in a given time, by what the last frames took.

const START = 15_000; // points a ms: what a weak card draws
const LEAST = 100_000; // points that are worth a frame

export class Pace {
  private rate = START; // points a ms

  /// Told how long a frame took that drew so many points.
  took(points: number, ms: number): void {
    const rate = Math.max(10, Math.min(this.rate * 3, points / Math.max(1, ms)));
    this.rate = (this.rate + rate) / 2;
  }

  /// The points that can be drawn in so many ms.
  within(ms: number): number {
    return Math.max(LEAST, Math.round(this.rate * ms));
  }
}

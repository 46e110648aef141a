/** "08:04:30" or "08:04" in milliseconds. */
export function timeOfDay(text: string): number {
  const [hours = 0, minutes = 0, seconds = 0] = text.split(":").map(Number);
  return ((hours * 60 + minutes) * 60 + seconds) * 1000;
}

/** One day at the doors, such as "in 08:00, out 12:30 2". The zone is 1 unless it is named. */
export function passesOf(day: number, text: string) {
  return text.split(", ").map((pass) => {
    const [direction, time = "", zone = "1"] = pass.split(" ");
    return { direction: direction === "in" ? 0 : 1, time: day + timeOfDay(time), entityId: Number(zone) };
  });
}

/** Notes how long something takes beside a yardstick that its name tells, and how many times that it may take. */
export type Report = (what: string, ratio: number, goal?: number) => void;

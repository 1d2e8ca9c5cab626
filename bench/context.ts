import { reportMedia } from "./context/media.ts";

/** What goes into a turn beside the message: the rules that ask for pictures, and the place that these get. */
await reportMedia();
process.exit(0);

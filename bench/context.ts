import { reportCodebase } from "./context/codebase.ts";
import { reportMedia } from "./context/media.ts";

/**
 * What goes into a turn beside the message: the rules that ask for pictures, and the place that these get; and the import of
 * a large repository, with what a model then does in it.
 */
await reportMedia();
await reportCodebase();
process.exit(0);

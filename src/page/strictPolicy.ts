import { z } from "zod";

// Must run before any schema is built: the page's policy refuses the code that Zod would generate.
z.config({ jitless: true });

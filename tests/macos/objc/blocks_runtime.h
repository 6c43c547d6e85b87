// GNUstep asks for this header of a runtime that Debian does not have, and needs nothing of it here.

// GCC's header looks into objects, which counted references forbid.
#define id struct objc_object*
#include_next <objc/runtime.h>
#undef id

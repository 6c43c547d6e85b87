// For tools/check_syntax: what our Cocoa source uses and GNUstep does not have. Written from that use, so it
// shows that the rest of the source fits AppKit, not that these calls are right.
#import <AppKit/AppKit.h>

@interface WKWebViewConfiguration : NSObject
@end

@interface WKWebView : NSView
- (instancetype)initWithFrame:(NSRect)frame configuration:(WKWebViewConfiguration*)configuration;
- (id)loadRequest:(NSURLRequest*)request;
- (id)loadHTMLString:(NSString*)text baseURL:(NSURL*)base;
@end

void* dispatch_get_main_queue();
void dispatch_async(void* queue, void (^step)());

#define __unused __attribute__((unused))
#define NSEventTypeApplicationDefined NSApplicationDefined

@interface NSApplication (Newer)
- (BOOL)setActivationPolicy:(NSApplicationActivationPolicy)policy;
@end

@interface NSStatusItem (Newer)
- (NSButton*)button;
@end

@interface NSMenu (Newer)
- (void)removeAllItems;
@end

// Built with automatic reference counting.
#import <AppKit/AppKit.h>
#import <WebKit/WebKit.h>

#include "tarnvel/mac_tray/cocoa_api.h"

/// The target of the menu's entries and of the timer, and the delegate of the menu and the window.
@interface TarnvelWinShell205 : NSObject <NSMenuDelegate, NSWindowDelegate> {
 @public
  tarnvel::mac_tray::CocoaApi::Delegate shell;
}
- (void)act:(NSMenuItem*)sender;
- (void)tick:(NSTimer*)timer;
@end

@implementation TarnvelWinShell205

- (void)act:(NSMenuItem*)sender {
  const char* command = [(NSString*)[sender representedObject] UTF8String];
  if (shell.act && command) shell.act(command);
}

- (void)menuNeedsUpdate:(NSMenu*)__unused menu {
  if (shell.menu_needs_update) shell.menu_needs_update();
}

- (BOOL)windowShouldClose:(NSWindow*)sender {
  [sender orderOut:nil];
  return NO;
}

- (void)tick:(NSTimer*)__unused timer {
  if (shell.tick) shell.tick();
}

@end

namespace tarnvel::mac_tray {

namespace {

NSString* native(const std::string& text) {
  NSString* converted = [NSString stringWithUTF8String:text.c_str()];
  return converted ? converted : @"";
}

class SystemCocoa : public CocoaApi {
 public:
  bool is_main_thread() override { return [NSThread isMainThread]; }
  void call_after(std::function<void()> step) override {
    dispatch_async(dispatch_get_main_queue(), ^{
      step();
    });
  }

  void become_accessory() override {
    [[NSApplication sharedApplication] setActivationPolicy:NSApplicationActivationPolicyAccessory];
  }
  void run() override { [NSApp run]; }
  void stop() override {
    [NSApp stop:nil];
    // The loop looks at that wish only after an event.
    NSEvent* event = [NSEvent otherEventWithType:NSEventTypeApplicationDefined
                                        location:NSMakePoint(0, 0)
                                   modifierFlags:0
                                       timestamp:0
                                    windowNumber:0
                                         context:nil
                                         subtype:0
                                           data1:0
                                           data2:0];
    if (event) [NSApp postEvent:event atStart:YES];
  }
  void start_timer(double seconds) override {
    timer_ = [NSTimer scheduledTimerWithTimeInterval:seconds
                                              target:target_
                                            selector:@selector(tick:)
                                            userInfo:nil
                                             repeats:YES];
  }
  void stop_timer() override { [timer_ invalidate]; }

  void add_status_item(const std::string& menu_title, Delegate delegate) override {
    target_->shell = std::move(delegate);
    menu_ = [[NSMenu alloc] initWithTitle:native(menu_title)];
    [menu_ setAutoenablesItems:NO];
    [menu_ setDelegate:target_];
    item_ = [[NSStatusBar systemStatusBar] statusItemWithLength:NSVariableStatusItemLength];
    [item_ setMenu:menu_];
  }
  void remove_status_item() override { [[NSStatusBar systemStatusBar] removeStatusItem:item_]; }
  bool show_picture(const fs::path& file, int side) override {
    NSImage* image = [[NSImage alloc] initWithContentsOfFile:native(file.string())];
    [image setSize:NSMakeSize(side, side)];
    [[item_ button] setImage:image];
    return image != nil;
  }
  void show_dot(trayhost::Rgb color, int side, int margin) override {
    NSImage* image = [[NSImage alloc] initWithSize:NSMakeSize(side, side)];
    [image lockFocus];
    [[NSColor colorWithCalibratedRed:color.red / 255.0
                               green:color.green / 255.0
                                blue:color.blue / 255.0
                               alpha:1] set];
    [[NSBezierPath bezierPathWithOvalInRect:NSMakeRect(margin, margin, side - 2 * margin, side - 2 * margin)]
        fill];
    [image unlockFocus];
    [[item_ button] setImage:image];
  }
  void set_tooltip(const std::string& tip) override { [[item_ button] setToolTip:native(tip)]; }

  void clear_menu() override { [menu_ removeAllItems]; }
  void add_separator() override { [menu_ addItem:[NSMenuItem separatorItem]]; }
  void add_menu_item(const std::string& label, const std::string& command) override {
    NSMenuItem* entry = [[NSMenuItem alloc] initWithTitle:native(label)
                                                   action:@selector(act:)
                                            keyEquivalent:@""];
    [entry setTarget:target_];
    [entry setRepresentedObject:native(command)];
    [menu_ addItem:entry];
  }

  void create_window(const std::string& title, Size size, Size least) override {
    const NSWindowStyleMask style = NSWindowStyleMaskTitled | NSWindowStyleMaskClosable |
                                    NSWindowStyleMaskMiniaturizable | NSWindowStyleMaskResizable;
    window_ = [[NSWindow alloc] initWithContentRect:NSMakeRect(0, 0, size.width, size.height)
                                          styleMask:style
                                            backing:NSBackingStoreBuffered
                                              defer:NO];
    [window_ setTitle:native(title)];
    [window_ setReleasedWhenClosed:NO];
    [window_ setMinSize:NSMakeSize(least.width, least.height)];
    [window_ center];
    [window_ setDelegate:target_];
    web_ = [[WKWebView alloc] initWithFrame:[[window_ contentView] bounds]
                              configuration:[[WKWebViewConfiguration alloc] init]];
    [web_ setAutoresizingMask:NSViewWidthSizable | NSViewHeightSizable];
    [[window_ contentView] addSubview:web_];
  }
  void load_url(const std::string& url) override {
    NSURL* address = [NSURL URLWithString:native(url)];
    if (address) [web_ loadRequest:[NSURLRequest requestWithURL:address]];
  }
  void load_blank() override { [web_ loadHTMLString:@"" baseURL:nil]; }
  bool is_miniaturized() override { return [window_ isMiniaturized]; }
  void deminiaturize() override { [window_ deminiaturize:nil]; }
  void order_front() override {
    [window_ makeKeyAndOrderFront:nil];
    [NSApp activateIgnoringOtherApps:YES];
  }
  void order_out() override { [window_ orderOut:nil]; }

 private:
  TarnvelWinShell205* target_ = [[TarnvelWinShell205 alloc] init];
  NSStatusItem* item_ = nil;
  NSMenu* menu_ = nil;
  NSTimer* timer_ = nil;
  NSWindow* window_ = nil;
  WKWebView* web_ = nil;
};

}  // namespace

std::unique_ptr<CocoaApi> system_cocoa() { return std::make_unique<SystemCocoa>(); }

}  // namespace tarnvel::mac_tray

#pragma once

#include "tarnvel/base/value.h"

/// The commands that change the machine's accounts and settings. Each takes the request's body and gives the
/// reply.
namespace tarnvel::trayhost {

class App;

/// `fields`, then the app's state.
Map with_state(App& app, Map fields);

// These run the engine's command line.
Map connect(App& app, const Map& body);
Map repair(App& app, const Map& body);
Map remove(App& app, const Map& body);
Map update(App& app, const Map& body);
Map update_agent(App& app, const Map& body);

Map kill_job(App& app, const Map& body);
Map people(App& app, const Map& body);
Map set_update_policy(App& app, const Map& body);
Map set_host(App& app, const Map& body);
Map set_allow(App& app, const Map& body);
Map set_limits(App& app, const Map& body);

// These ask the clouds.
Map allow_hubs(App& app, const Map& body);
Map report(App& app, const Map& body);

}  // namespace tarnvel::trayhost

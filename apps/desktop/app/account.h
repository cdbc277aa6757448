#pragma once

namespace tavro::desktop {

class App;

// Signs this machine out of the person's account: through the server, or by deleting its link file when there is none.
void sign_out(App& app);

}  // namespace tavro::desktop

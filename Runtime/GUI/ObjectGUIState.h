#pragma once

/// What the immediate-mode GUI remembers of the controls that a script shows, from one event to the next.
// Provisional: without that module there is nothing to remember.
struct ObjectGUIState
{
};

#pragma once

#include "Runtime/GUI/IDList.h"

#include <memory>

/// The controls that a script shows, as the immediate-mode GUI remembers them from one event to the next. Hold a
/// reference while you use the list: a script may destroy itself while its controls ask for their IDs.
struct ObjectGUIState
{
    std::shared_ptr<IDList> idList = std::make_shared<IDList>();
};

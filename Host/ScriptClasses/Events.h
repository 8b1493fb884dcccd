#pragma once

#include <functional>
#include <utility>

namespace QuarnEngine
{

/// Calls whoever listens, if anybody does. Listeners may put another one in their place, or nobody, as those do that
/// want to hear of something once: what they have captured stays until they return.
template <class... Parameters, class... Arguments>
void Tell(std::function<void(Parameters...)> listener, Arguments&&... arguments)
{
    if (listener)
        listener(std::forward<Arguments>(arguments)...);
}

} // namespace QuarnEngine

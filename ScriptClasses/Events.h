#pragma once

#include <functional>
#include <utility>

namespace QuarnEngine
{

/// Calls the listener, if there is one. It may replace or remove itself, for example to hear of something only once:
/// what it has captured stays until it returns.
template <class... Parameters, class... Arguments>
void Tell(std::function<void(Parameters...)> listener, Arguments&&... arguments)
{
    if (listener)
        listener(std::forward<Arguments>(arguments)...);
}

} // namespace QuarnEngine

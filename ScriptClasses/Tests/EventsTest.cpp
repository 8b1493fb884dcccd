#include "ScriptClasses/Events.h"

#include <gtest/gtest.h>
#include <memory>

TEST(EventsTest, ListenersKeepWhatTheyHaveCapturedWhenTheyLeave)
{
    std::function<void(int)> event;
    auto captured = std::make_shared<int>(0);
    const std::weak_ptr<int> witness = captured;
    event = [&event, &witness, captured = std::move(captured)](int step)
    {
        event = nullptr;
        ASSERT_FALSE(witness.expired());
        *captured += step;
    };
    QuarnEngine::Tell(event, 2);
    QuarnEngine::Tell(event, 2); // nobody listens any more
    EXPECT_TRUE(witness.expired());
}

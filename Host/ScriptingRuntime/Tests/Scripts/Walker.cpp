#include "ScriptClasses/Script.h"

using namespace QuarnEngine;

namespace
{

/// Coroutines that wait for all kinds of things. They tell the test where they are: it registers the internal call
/// "Game.Walker::Note" (text). One of them asks for its way: "Game.Walker::Next" (walker, what it waits for next)
/// returns false at the end.
struct Walker : MonoBehaviour
{
    static void Note(const char* text)
    {
        static InternalCall<void(String*)> s_Note("Game.Walker::Note");
        s_Note(String::New(text));
    }

    IEnumerator* Inner()
    {
        Note("i1");
        co_yield nullptr;
        Note("i2");
    }
    IEnumerator* Outer()
    {
        Note("o1");
        co_yield Inner();
        Note("o2");
        co_yield New<WaitForSeconds>(0.05F);
        Note("o3");
        co_yield New<WaitForFixedUpdate>();
        Note("o4");
        co_yield New<WaitForEndOfFrame>();
        Note("o5");
    }
    IEnumerator* WaitFor(System::Object* other)
    {
        Note("w1");
        co_yield other;
        Note("w2");
    }
    IEnumerator* Fail()
    {
        co_yield nullptr;
        Throw<System::InvalidOperationException>("on purpose");
    }
    IEnumerator* Wander()
    {
        static InternalCall<bool(Walker*, System::Object**)> s_Next("Game.Walker::Next");
        System::Object* next = nullptr;
        while (s_Next(this, &next))
            co_yield std::exchange(next, nullptr);
    }
    /// Yields what is done already, again and again.
    IEnumerator* Hurry(System::Object* done)
    {
        for (int32_t i = 0; i < 200000; ++i)
            co_yield done;
        Note("h");
    }
};

const auto s_Walker = Class<Walker, MonoBehaviour>("Game.Walker")
                          .Method("Inner", &Walker::Inner)
                          .Method("Outer", &Walker::Outer)
                          .Method("WaitFor", &Walker::WaitFor)
                          .Method("Fail", &Walker::Fail)
                          .Method("Wander", &Walker::Wander)
                          .Method("Hurry", &Walker::Hurry);

} // namespace

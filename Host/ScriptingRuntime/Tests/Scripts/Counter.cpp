/*
 * Provides script classes with many kinds of fields, methods and failures, for tests that work
 * with them from outside. Counter is the centre: it has public and private state, out parameters,
 * exceptions and a coroutine, and LoudCounter derives from it. The constructor of the static
 * s_Declarations registers all classes when the library is loaded. Global counters record
 * destroyed objects and living coroutines, so a test can tell whether cleanup has happened.
 */
#include "ScriptClasses/PhysicsCommands.h"
#include "ScriptClasses/Script.h"

// Scripts for the tests of whoever talks to a script library.

using namespace QuarnEngine;

namespace
{

struct Range
{
    int32_t first = 0;
    int32_t last = 0;

    // The end is not included: {3, 8} has length 5.
    int32_t Length() const { return last - first; }
};

enum class Mood : uint8_t
{
    kCalm,
    kAngry,
};

// Counts destroyed LoudCounters only; the destructor of a plain Counter doesn't touch it.
int32_t s_Finalized = 0;
int32_t s_Guards = 0; // living in coroutines

// As a local of a coroutine it lives in the coroutine's frame, so s_Guards drops back only when
// the coroutine ends or its frame is destroyed halfway.
struct Guard
{
    Guard() { ++s_Guards; }
    ~Guard() { --s_Guards; }
};

/// A script with a bit of everything.
struct Counter : MonoBehaviour
{
    int32_t count = 1;
    // The only field without an initializer, so the constructor gives it no value of its own.
    float unset;
    // The umlaut takes two bytes in UTF-8, so a mix-up of bytes and characters shows: 7 against 6.
    String* label = String::New("zähler");
    Range range = {3, 8};
    Mood mood = Mood::kAngry;
    List<Object*>* others = New<List<Object*>>();
    Array<Range>* ranges = nullptr;

    // No messages
    static void Start() {}
    // Names of messages that belong to an enumerator here and to a nested type below. Whoever
    // searches the class by name must not take them for methods.
    enum Step
    {
        Update
    };
    struct Awake
    {
    };
    void OnStateEnter(int32_t) {} // only scripts on states of animators hear that
    void OnStateEnter(Mood) {}

    int32_t Add(int32_t step) { return count += step; }
    int32_t Share(int32_t people) { return count / people; }
    // The product is cut off, not rounded: count 3 and factor 1.5 give 4.5, printed as 4.
    std::string Describe(std::string prefix, double factor) { return prefix + std::to_string(int(count * factor)); }
    // Leaves the field as it is and returns a new range: {3, 8} widened by {1, 2} is {2, 10}. The
    // other two results go out through the references.
    Range Widen(const Range& by, bool& changed, String*& text)
    {
        changed = true;
        text = String::New("wide");
        return {range.first - by.first, range.last + by.last};
    }

    void Fail() { Throw<System::InvalidOperationException>("on purpose"); }
    // Not an exception of the scripting runtime, unlike the one from Fail, so it tests how foreign
    // ones are passed on.
    void FailPlainly() { throw std::runtime_error("plain"); }
    void FailInEngine() { ScheduleBatch(std::span<RaycastCommand>(), {}, 0); }

    /// Leaves nothing on the stack that would help to find the caller.
    __attribute__((noinline)) static int32_t CountOf(const Counter* counter) { return counter->count; }

    /// The counts of all that are there, 100 for each that is missing, and 1000 for each that was looked at.
    int32_t Sum(Counter* first, Counter* second)
    {
        struct Look
        {
            int32_t& sum;
            // Runs during unwinding too, so a missing counter adds 1000 here and then 100 in the
            // handler. With first null, second at 5 and this at 1, the sum is 1100 + 1005 + 1001 =
            // 3106.
            ~Look() { sum += 1000; }
        };
        int32_t sum = 0;
        for (const Counter* counter : {first, second, this})
        {
            try
            {
                Look look{sum};
                // Two ways to meet a null pointer: second is read right here inside the try block,
                // the others in a function of their own that is never inlined.
                sum += counter == second ? counter->count : CountOf(counter);
            }
            catch (const Thrown& thrown)
            {
                sum += thrown.As<System::NullReferenceException>() ? 100 : 0;
            }
        }
        return sum;
    }

    /// Calls the player, and catches the exception that its function may throw.
    std::string CallPlayer(std::string argument)
    {
        static InternalCall<void(Counter*, String*)> s_Call("Game.Counter::CallPlayer");
        try
        {
            s_Call(this, String::New(argument));
        }
        catch (const Thrown& thrown)
        {
            // Only this type is handled here; any other exception goes on to the caller unchanged.
            if (!thrown.As<System::ArgumentException>())
                throw;
            return "caught " + thrown->message->Utf8();
        }
        return "returned";
    }

    // With count 1 and 3 steps it yields 1, 2 and 4, then null. The sums stay in count after the
    // coroutine is gone.
    IEnumerator* Steps(int32_t steps)
    {
        Guard guard;
        Object* kept = New<TextAsset>();
        for (int32_t i = 0; i < steps; ++i)
            co_yield Box(count += i);
        co_yield nullptr;
        // The new asset can't be this object, so the step after the null always ends in Fail. The
        // comparison also keeps the pointer in use across all the yields, so the asset must
        // survive them.
        if (kept != this)
            Fail();
    }

private:
    // Private, so Declarations has to be a friend to take its address for the registration.
    int32_t m_Secret = 7;
    friend struct Declarations;
};

struct LoudCounter : Counter
{
    int32_t volume = 11;

    ~LoudCounter() { ++s_Finalized; }

    // Hides the method of Counter and doesn't override it: C++ code that calls through a Counter
    // pointer still gets the text without "!".
    std::string Describe(std::string prefix, double factor) { return Counter::Describe(prefix, factor) + "!"; }
};

// Reached in two ways, as the static field "favourite" and through SetFavourite; both use this one
// pointer.
Object* s_Favourite = nullptr;

/// An enumerator written by hand.
struct Countdown : IEnumerator
{
    int32_t left = 2;

    // Starting from 2 it succeeds twice, and Current gives 1 and then 0, because left has already
    // been lowered.
    bool MoveNext() override { return left-- > 0; }
    System::Object* Current() override { return Box(left); }
};

struct Declarations
{
    // Range and Mood come before Counter, which has fields of these types, and Counter before
    // LoudCounter, which names it as its base. Tally, at the end, has no struct: its methods reach
    // the fields by name, and its total starts at 100, so adding 5 returns 105.
    Declarations()
    {
        Class<Range>("Game.Range")
            .Serializable()
            .Field("first", &Range::first)
            .Field("last", &Range::last)
            .Method("Length", &Range::Length);
        Class<Mood>("Game.Mood");
        Class<Counter, MonoBehaviour>("Game.Counter")
            .With<DefaultExecutionOrder>(-5)
            .With<RequireComponent>(&TypeOf<Transform>)
            .Field("count", &Counter::count)
            .Field("unset", &Counter::unset)
            .Field("label", &Counter::label)
            .Field("range", &Counter::range)
            .Field("mood", &Counter::mood)
            .Field("others", &Counter::others)
            .Field("ranges", &Counter::ranges)
            .Field("secret", &Counter::m_Secret, kPrivate)
            .With<SerializeField>()
            .StaticField("favourite", &s_Favourite)
            .Method("Add", &Counter::Add)
            .Method("Describe", &Counter::Describe)
            .Method("Widen", &Counter::Widen)
            .Method("Fail", &Counter::Fail)
            .Method("FailPlainly", &Counter::FailPlainly)
            .Method("FailInEngine", &Counter::FailInEngine)
            .Method("Share", &Counter::Share)
            .Method("CallPlayer", &Counter::CallPlayer)
            .Method("Steps", &Counter::Steps)
            .Method("Sum", &Counter::Sum)
            .StaticMethod("SetFavourite", [](Object* object) { s_Favourite = object; })
            .StaticMethod("CountFinalized", [] { return s_Finalized; })
            .StaticMethod("CountOf", &Counter::CountOf)
            .StaticMethod("CountGuards", [] { return s_Guards; });
        Class<LoudCounter, Counter>("Game.LoudCounter")
            .Field("volume", &LoudCounter::volume)
            .Method("Describe", &LoudCounter::Describe);
        Class<Countdown, IEnumerator>("Game.Countdown");

        // No C++ type: the runtime lays out the fields.
        Class<void, MonoBehaviour>("Game.Tally")
            .Implements<ISerializationCallbackReceiver>()
            .Field<uint8_t>("small")
            .Field<int64_t>("total")
            .Constructor([](System::Object* self) { Member<int64_t>(self, "total") = 100; })
            .Method("Add", [](System::Object* self, int64_t step) { return Member<int64_t>(self, "total") += step; })
            .Method("OnBeforeSerialize", [](System::Object* self) { Member<uint8_t>(self, "small") = 1; });
    }
} s_Declarations;

} // namespace

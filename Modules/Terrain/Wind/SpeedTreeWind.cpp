/*
 * Simulates the wind of a SpeedTree and writes it as shader constants. A new direction or strength
 * starts a transition from the current value; Advance moves the transitions on, adds to the clocks
 * of the oscillators and ends with FillConstants, which reads curves at the current strength. The
 * constants of the step before are kept beside the new ones. Single trees can have clocks of their
 * own, which AdvanceTimes moves by the deltas of the last Advance.
 */
#include "Modules/Terrain/Wind/SpeedTreeWind.h"

#include <algorithm>
#include <cmath>

// Finds where a strength falls among the ten samples of a curve: 0.5 gives position 4.5, so
// samples 4 and 5 with fraction 0.5. One Place can serve many curves.
WindCurve::Place::Place(float strength)
{
    constexpr int32_t kLast = 9;
    const float position = strength > 0 ? std::min(strength, 1.0F) * float(kLast) : 0; // also for NaN
    low = int32_t(position);
    // At full strength low is already 9, and there is no sample after it.
    high = std::min(low + 1, kLast);
    fraction = position - float(low);
}

float SpeedTreeWindConstants::ReadClock(double time)
{
    constexpr double kRound = 7100; // also 1130 full turns, for those who take it for an angle
    // The remainder is taken in double, before the narrowing, to keep small steps exact: 7103
    // gives 3.
    return float(std::fmod(time, kRound));
}

void SpeedTreeWindConstants::SetTime(int oscillator, double time)
{
    // Ordered by oscillator number. FillConstants relies on this order too, when it takes 5 and 8
    // for the leaf twitches.
    static constexpr struct
    {
        Name name;
        float Vector4f::*component;
    } kPlaces[SpeedTreeWindParameters::kOscillatorCount] = {{kGlobal, &Vector4f::x},      {kBranch, &Vector4f::x},
                                                            {kBranch, &Vector4f::z},      {kLeaf1Ripple, &Vector4f::x},
                                                            {kLeaf1Tumble, &Vector4f::x}, {kLeaf1Twitch, &Vector4f::z},
                                                            {kLeaf2Ripple, &Vector4f::x}, {kLeaf2Tumble, &Vector4f::x},
                                                            {kLeaf2Twitch, &Vector4f::z}, {kFrondRipple, &Vector4f::x}};
    vectors[kPlaces[oscillator].name].*kPlaces[oscillator].component = ReadClock(time);
}

// --- Changes of the wind ---

static float Smooth(float t)
{
    // Starts and ends with slope zero: 0.25 gives 0.156, 0.5 gives 0.5.
    return (3 - 2 * t) * t * t;
}

template <class T>
float SpeedTreeWind::Transition<T>::GetProgress(double time) const
{
    const double first = float(start), last = float(end);
    // A transition that takes no time counts as finished, which also avoids dividing by zero.
    return first != last ? float(std::clamp((time - first) / (last - first), 0.0, 1.0)) : 1;
}

void SpeedTreeWind::SetStrengthAndDirection(const Vector3f& direction, float strength)
{
    // Small changes take half as long as the largest.
    const auto getDuration = [](float change, float response) { return (0.5F + 0.5F * change) * response; };
    // Compared with the target, not the current value, so that repeating a request doesn't restart
    // its transition.
    if (direction != m_Direction.target)
    {
        const Vector3f current = m_Direction.current;
        // Gives 0 for the same direction, 0.5 for a right angle and 1 for the opposite, hence
        // durations of 0.5, 0.75 and 1 times the response.
        const float change = 1 - (Dot(direction, current) + 1) * 0.5F;
        m_Direction.Start(m_LastTime, getDuration(change, m_Parameters.directionResponse), current, direction);
        m_HalfwayDirection = NormalizeSafe((direction + current) * 0.5F);
    }
    if (strength != m_Strength.target)
        m_Strength.Start(m_LastTime,
                         getDuration(std::fabs(strength - m_Strength.current), m_Parameters.strengthResponse),
                         m_Strength.current, strength);
}

bool SpeedTreeWind::IsTransitioning() const
{
    constexpr float kTolerance = 1e-6F;
    const Vector3f turn = m_Direction.current - m_Direction.target;
    // Written as a negation so that NaN counts as a difference.
    for (const float difference : {turn.x, turn.y, turn.z, m_Strength.current - m_Strength.target})
        if (!(std::fabs(difference) <= kTolerance))
            return true;
    return false;
}

// --- Moving on ---

void SpeedTreeWind::SetLastAdvanceTime(double time)
{
    // Shifts transitions by the time spent at rest, so their progress doesn't jump: after a rest
    // from 10 to 15, one from 9 to 12 runs from 14 to 17.
    const double rested = m_LastTime == kNever ? 0 : time - m_LastTime;
    for (double* const moment : {&m_Strength.start, &m_Strength.end, &m_Direction.start, &m_Direction.end})
        *moment += rested;
    m_LastTime = time;
}

void SpeedTreeWind::Advance(double time)
{
    // Must come first, before anything here changes the constants.
    m_PreviousConstants = m_Constants;
    const double step = m_LastTime == kNever ? 0 : time - m_LastTime;
    m_LastTime = time;

    // Reaches 1 at half time, where the direction passes the halfway one; going through it keeps
    // wide turns from cutting straight across. A progress of 0.25 gives 0.41.
    const float turned = m_Direction.GetProgress(time), turn = turned + Smooth(turned); // from 0 to 2
    m_Direction.current = NormalizeSafe(turn < 1 ? Lerp(m_Direction.origin, m_HalfwayDirection, turn)
                                                 : Lerp(m_HalfwayDirection, m_Direction.target, turn - 1));
    const float change = Smooth(m_Strength.GetProgress(time));
    m_Strength.current = m_Strength.origin * (1 - change) + m_Strength.target * change;

    const WindCurve::Place place(m_Strength.current);
    for (int i = 0; i < SpeedTreeWindParameters::kOscillatorCount; ++i)
    {
        // Adding rate times step, rather than multiplying the whole time by the rate, keeps the
        // phase continuous when the strength changes.
        m_OscillatorDeltas[i] = float(m_Parameters.oscillations[i](place) * step);
        m_OscillatorTimes[i] += m_OscillatorDeltas[i];
    }
    FillConstants();
}

// Sets neutral values: no strength, distances or times, but 1 where a factor or exponent would
// otherwise wipe out its term. Both sets are equal, so there is no movement between them.
void SpeedTreeWind::BeStill()
{
    m_Constants = {};
    m_Constants.vectors[SpeedTreeWindConstants::kVector].x = 1;
    m_Constants.vectors[SpeedTreeWindConstants::kGlobal] = {0, 0, 1, 1};
    m_Constants.vectors[SpeedTreeWindConstants::kLeaf1Ripple].z = 1;
    m_Constants.vectors[SpeedTreeWindConstants::kLeaf2Ripple].z = 1;
    m_Constants.vectors[SpeedTreeWindConstants::kFrondRipple].w = 1;
    m_PreviousConstants = m_Constants;
}

// Call once after each Advance, or a delta is added twice or lost. A tree that syncs takes over
// the wind's clocks once and then runs on by itself.
void SpeedTreeWind::AdvanceTimes(SpeedTreeWindTimes& times) const
{
    for (int i = 0; i < SpeedTreeWindParameters::kOscillatorCount; ++i)
        times.times[i] = times.syncsFromWind ? m_OscillatorTimes[i] : times.times[i] + m_OscillatorDeltas[i];
    times.syncsFromWind = false;
}

/// Returns the point that branches lean towards.
Vector3f SpeedTreeWind::GetAnchor() const
{
    // The offset raises or lowers the direction before it is made a unit vector again, so the
    // distance depends on branch length and scale alone.
    const Vector3f wind = NormalizeSafe(m_Direction.current + Vector3f(0, m_Parameters.anchorOffset, 0));
    return m_BranchAnchor + wind * (m_MaxBranchLength * m_Parameters.anchorDistanceScale);
}

void SpeedTreeWind::FillConstants()
{
    using C = SpeedTreeWindConstants;
    const SpeedTreeWindParameters& p = m_Parameters;
    const WindCurve::Place place(m_Strength.current);
    const auto& [large, small] = p.branches;
    const Vector3f& direction = m_Direction.current;
    Vector4f* const vectors = m_Constants.vectors;

    vectors[C::kVector] = {direction.x, direction.y, direction.z, std::clamp(m_Strength.current, 0.0F, 1.0F)};
    // A height of zero would divide by zero, so the factor is then 1.
    vectors[C::kGlobal] = {0, p.globalDistance(place), p.globalHeight != 0 ? 1 / p.globalHeight : 1,
                           p.globalHeightExponent};
    // The zeros in x and z are places for clocks, as in the leaf and frond vectors; the loop at
    // the end fills them.
    vectors[C::kBranch] = {0, large.distance(place), 0, small.distance(place)};
    vectors[C::kBranchTwitch] = {large.twitch, large.twitchFreqScale, small.twitch, small.twitchFreqScale};
    vectors[C::kBranchWhip] = {large.whip(place), small.whip(place), 0, 0};
    const Vector3f anchor = GetAnchor();
    const float distance = Magnitude(anchor);
    // An anchor at the origin has no direction, and zero stands in for it.
    const Vector3f toAnchor = distance > 0 ? anchor / distance : Vector3f::kZero;
    vectors[C::kBranchAnchor] = {toAnchor.x, toAnchor.y, toAnchor.z, distance};
    vectors[C::kBranchAdherences] = {
        p.globalDirectionAdherence(place),
        large.directionAdherence(place) * (m_Options[kDirectionalBranches1] ? m_MaxBranchLength : 1),
        small.directionAdherence(place) * (m_Options[kDirectionalBranches2] ? m_MaxBranchLength : 1), 0};
    vectors[C::kTurbulences] = {large.turbulence, small.turbulence, 0, 0};

    constexpr int kTwitchOscillators[] = {5, 8};
    for (int i = 0; i < 2; ++i)
    {
        const SWindGroup& group = p.leaves[i];
        // Relies on ripple, tumble and twitch of a leaf group being neighbours in the enumeration.
        Vector4f* const leaf = vectors + (i == 0 ? C::kLeaf1Ripple : C::kLeaf2Ripple);
        const float rate = p.oscillations[kTwitchOscillators[i]](place);
        constexpr float kSlowestRate = 0x1p-23F;
        leaf[0] = {0, group.rippleDistance(place), group.leewardScalar, 0};
        leaf[1] = {0, group.tumbleFlip(place), group.tumbleTwist(place), group.tumbleDirectionAdherence(place)};
        // A sharpness of 2 at a rate of 4 gives 5; a rate near zero gives 0 instead of a huge
        // quotient.
        leaf[2] = {group.twitchThrow(place), rate < kSlowestRate ? 0 : group.twitchSharpness * 10 / rate, 0, 0};
    }
    vectors[C::kFrondRipple] = {0, p.frondRippleDistance(place), p.frondRippleTile, p.frondRippleLightingScalar};
    // Has to come last, because the assignments above put zeros where the clocks go.
    for (int i = 0; i < SpeedTreeWindParameters::kOscillatorCount; ++i)
        m_Constants.SetTime(i, m_OscillatorTimes[i]);
}

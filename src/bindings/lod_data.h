#pragma once

#include <limits>
#include <vector>

#include "bindings/archetype_math.h"
#include "wire/streams/quantisation.h"

/// The precision with which a synced member is sent at each level of detail. It is stored with the binding and edited
/// by tools. A running game reads only the sample rate, the range and step 0, regardless of the observed level.
namespace tessary {

struct BindingArchetypeData;

/// Bits, precision and compression of one member at one level.
struct BindingLODStepData {
    static constexpr int32_t FLOAT_DEFAULT_BITS = 32, FLOAT64_DEFAULT_BITS = 64;
    static constexpr double FLOAT_MIN_PRECISION = 0.1, FLOAT_DEFAULT_PRECISION = 0.001;
    struct Overrides {
        FloatCompression compression;
        double precision;
        int32_t bits;
    };
    static Overrides GetDefaultOverrides(SchemaType type);
    static int32_t GetDefaultBits(SchemaType type);

    static const engine::ClassInfo& Class();
    BindingLODStepData() = default;
    /// The defaults of the data's type, verified against its range.
    BindingLODStepData(const BindingArchetypeData& data, int32_t level);

    bool IsFloatType() const;
    int32_t TotalBits() const;
    bool IsOverriding() const;
    /// Whether that changed it.
    bool SetPrecision(double value);
    void SetDefaultOverrides(SchemaType ofType);
    void SetToData(const BindingArchetypeData& data, int32_t newLevel);
    /// The same, and back to the defaults when the type changes.
    void UpdateModel(const BindingArchetypeData& model, int32_t newLevel, bool forceUpdate);
    /// Makes bits and precision fit each other and the range.
    void Verify(int64_t minRange, int64_t maxRange);

    SchemaType type = SchemaType::Unknown;
    int32_t bits = 0;      ///< of one component
    double precision = 0;  ///< the step; the error in percent for truncated floats, degrees for rotations
    FloatCompression floatCompression = FloatCompression::None;
    int32_t level = 0;  ///< not stored

private:
    void VerifyFloat(int64_t minRange, int64_t maxRange);
};

/// Range, sample rate and steps of one member.
struct BindingArchetypeData {
    static constexpr float DefaultSampleRate = 20;
    static bool IsFloatBased(SchemaType type);
    static bool IsBitsBased(SchemaType type) { return type == SchemaType::Quaternion || type == SchemaType::Color; }

    static const engine::ClassInfo& Class();
    BindingArchetypeData() = default;
    BindingArchetypeData(SchemaType type, const engine::ValueType* valueType, bool isMethod);

    bool IsFloatType() const { return IsFloatBased(type); }
    /// Whether a remote copy holds the value within the range.
    bool IsRangeType() const;
    bool CanOverride() const;
    uint64_t TotalRange() const;
    void SetRange(int64_t min, int64_t max) {
        minRange = min;
        maxRange = max;
    }
    void SetRangesToDefaultValues(const engine::ValueType* valueType);

    // These two tell whether anything changed.
    bool Update(SchemaType newType, const engine::ValueType* valueType, int32_t lodSteps);
    /// Appends steps until there are at least so many.
    bool AddLODStep(int32_t lodStep);
    void RemoveLODLevel(int32_t lodStep, int32_t maxLods);
    /// The last step serves all levels beyond it; null without steps.
    const BindingLODStepData* GetLODstep(int32_t lodStep) const;
    int32_t GetTotalBitsOfLOD(int32_t lodStep) const;
    /// All but the sample rate and IsMethod.
    void CopyFrom(const BindingArchetypeData& other);

    void ResetValuesToDefault(const engine::ValueType* valueType, bool resetRanges, bool resetBitsAndPrecision);
    void ResetRanges(const engine::ValueType* valueType);
    void ResetBitsAndPrecision();
    /// What all steps can hold.
    ArchetypeMath::Range GetRangeByLODs() const;
    /// Gives steps that were stored without bits their defaults, and tells whether there were any.
    bool FixSerializedDataInFields();

    bool IsMethod = false;  ///< not stored
    SchemaType type = SchemaType::Unknown;
    int64_t minRange = 0, maxRange = 0;
    float sampleRate = DefaultSampleRate;  ///< in a second
    FloatCompression floatCompression = FloatCompression::None;
    std::vector<BindingLODStepData> fields;  ///< by level
};

/// One level of an archetype.
struct ArchetypeLODStep {
    static const engine::ClassInfo& Class();
    float distance = std::numeric_limits<float>::max();
};

}  // namespace tessary

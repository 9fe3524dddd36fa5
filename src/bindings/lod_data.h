#pragma once

#include <limits>
#include <vector>

#include "bindings/archetype_math.h"
#include "wire/streams/quantisation.h"

/// The precision with which a synced member is sent at each level of detail. It is stored with the binding and edited
/// by tools. Of the steps, a running game reads only the first, regardless of the observed level.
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
    /// Creates a step with the defaults of the data's type, limited to its range.
    BindingLODStepData(const BindingArchetypeData& data, int32_t level);

    bool IsFloatType() const;
    int32_t TotalBits() const;
    bool IsOverriding() const;
    /// Sets the precision. Returns whether it has changed.
    bool SetPrecision(double value);
    void SetDefaultOverrides(SchemaType ofType);
    void SetToData(const BindingArchetypeData& data, int32_t newLevel);
    /// Updates the step to match the data, and resets it if the type has changed.
    void UpdateModel(const BindingArchetypeData& model, int32_t newLevel, bool forceUpdate);
    /// Adjusts bits and precision to each other and to the range.
    void Verify(int64_t minRange, int64_t maxRange);

    SchemaType type = SchemaType::Unknown;
    int32_t bits = 0;      ///< bits of one component
    double precision = 0;  ///< the step size; for truncated floats the error in percent, for rotations in degrees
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
    /// Whether remote copies limit the value to the range.
    bool IsRangeType() const;
    bool CanOverride() const;
    uint64_t TotalRange() const;
    void SetRange(int64_t min, int64_t max) {
        minRange = min;
        maxRange = max;
    }
    void SetRangesToDefaultValues(const engine::ValueType* valueType);

    // These two return whether anything has changed.
    bool Update(SchemaType newType, const engine::ValueType* valueType, int32_t lodSteps);
    /// Appends steps until there are at least lodStep.
    bool AddLODStep(int32_t lodStep);
    void RemoveLODLevel(int32_t lodStep, int32_t maxLods);
    /// Returns the step for a level. The last step is used for all higher levels. Returns null if there are no steps.
    const BindingLODStepData* GetLODstep(int32_t lodStep) const;
    int32_t GetTotalBitsOfLOD(int32_t lodStep) const;
    /// Copies everything except the sample rate and IsMethod.
    void CopyFrom(const BindingArchetypeData& other);

    void ResetValuesToDefault(const engine::ValueType* valueType, bool resetRanges, bool resetBitsAndPrecision);
    void ResetRanges(const engine::ValueType* valueType);
    void ResetBitsAndPrecision();
    /// Returns the range that all steps can represent.
    ArchetypeMath::Range GetRangeByLODs() const;
    /// Initialises steps that were stored without bits. Returns whether there were any.
    bool FixSerializedDataInFields();

    bool IsMethod = false;  ///< not stored
    SchemaType type = SchemaType::Unknown;
    int64_t minRange = 0, maxRange = 0;
    float sampleRate = DefaultSampleRate;  ///< samples per second
    FloatCompression floatCompression = FloatCompression::None;
    std::vector<BindingLODStepData> fields;  ///< one step for each level
};

/// One level of an archetype.
struct ArchetypeLODStep {
    static const engine::ClassInfo& Class();
    float distance = std::numeric_limits<float>::max();
};

}  // namespace tessary

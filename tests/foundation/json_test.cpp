/*
 * Checks that C++ values survive the way to JSON text and back, and that bad text leads to errors
 * that say where and why. The sample types list their members in DescribeJson, and the same list
 * drives both writing and reading. Most tests compare whole texts, so order, spacing and number
 * format are part of what they fix. Mismatched values and broken syntax are tested apart, since
 * they raise different exceptions.
 */
#include "foundation/json.h"

#include <gtest/gtest.h>

#include <limits>
#include <map>
#include <vector>

#include "foundation/vectors.h"

namespace tessary {
namespace {

TESSARY_ENUM(Operation, uint8_t, set = 0, del = 1)

struct Item {
    std::string key;
    std::optional<std::string> value;
    Operation operation = Operation::set;
    // The option enumName writes the operation as "set" or "del"; without it, as in Batch::kind,
    // the number is written.
    void DescribeJson(JsonRecord& json) { json("key", key)("val", value)("op", operation, {.enumName = true}); }
};

// Mixes members with and without omitEmpty, so that one object shows which empty values vanish and
// which are written.
struct Batch {
    Operation kind = Operation::set;
    std::optional<std::string> resumeId;
    std::map<std::string, std::string> headers;
    std::vector<Item> items;
    std::map<int32_t, bool> flags;
    std::vector<uint8_t> small;
    float score = 0;
    std::optional<Vector3> position;
    void DescribeJson(JsonRecord& json) {
        json("kind", kind)("resume_id", resumeId, {.omitEmpty = true})("headers", headers, {.omitEmpty = true});
        json("kv", items)("flags", flags)("small", small)("score", score, {.omitEmpty = true})("pos", position);
    }
};

// The members start with values that are neither zero nor empty, so a test can tell a member that
// was left alone from one that was reset.
struct Numbers {
    uint8_t octet = 7;
    int32_t number = 7;
    int64_t large = 7;
    uint64_t id = 7;
    float ratio = 7;
    std::string text = "kept";
    std::vector<int32_t> list{7};
    void DescribeJson(JsonRecord& json) {
        json("octet", octet)("number", number)("large", large)("id", id)("ratio", ratio)("text", text)("list", list);
    }
};

TEST(Json, WritesMembersInOrder) {
    // An unset optional, an empty map and a score of 0 vanish under omitEmpty. The position has no
    // such option and becomes null, and the empty lists are written as [].
    EXPECT_EQ(TessaryJson::SerializeObject(Batch{}), R"({"kind":0,"kv":[],"flags":{},"small":[],"pos":null})");
    const Batch batch{.kind = Operation::del,
                      .resumeId = "",
                      .headers = {{"a", "\"\n\xFF"}},
                      .items = {{"k", "v"}, {"gone", {}, Operation::del}},
                      .flags = {{-1, true}, {2, false}},
                      .small = {0, 255},
                      .score = 0.1f,
                      .position = Vector3(1.5f, -2, 0)};
    EXPECT_EQ(TessaryJson::SerializeObject(batch),
              R"({"kind":1,"resume_id":"","headers":{"a":"\"\u000a)"
              "\xEF\xBF\xBD"
              R"("},)"
              R"("kv":[{"key":"k","val":"v","op":"set"},{"key":"gone","val":null,"op":"del"}],)"
              R"("flags":{"-1":true,"2":false},"small":[0,255],"score":0.1,"pos":"1.5,-2,0"})");
    EXPECT_EQ(TessaryJson::SerializeObject(std::vector<Item>{{"k"}}, JsonFormatting::Indented),
              "[\n  {\n    \"key\": \"k\",\n    \"val\": null,\n    \"op\": \"set\"\n  }\n]");
    EXPECT_EQ(TessaryJson::SerializeObject(std::vector<const char*>{"a", nullptr}), R"(["a",null])");
}

TEST(Json, KeepsMembersThatTheTextLacks) {
    // The unknown member is skipped with all that it contains; its inner "number" must not reach
    // the outer one.
    const auto untouched = TessaryJson::DeserializeObject<Numbers>(R"({"other":[{"number":1}]})");
    EXPECT_EQ(TessaryJson::SerializeObject(untouched), TessaryJson::SerializeObject(Numbers{}));

    // A null empties the text and the list instead of keeping their defaults, and the second
    // "number" overrides the first. The whole number 3 is accepted for a float and written back as
    // 3.0.
    const auto read = TessaryJson::DeserializeObject<Numbers>(
        R"({"octet":255,"number":1,"large":-9223372036854775808,"id":18446744073709551615,"ratio":3,"text":null,)"
        R"("list":null,"number":-2147483648})");
    EXPECT_EQ(TessaryJson::SerializeObject(read),
              R"({"octet":255,"number":-2147483648,"large":-9223372036854775808,"id":18446744073709551615,)"
              R"("ratio":3.0,"text":"","list":[]})");

    // An enum is read from its name in any case of letters or from its number, even though it is
    // written by name.
    const auto items = TessaryJson::DeserializeObject<std::vector<Item>>(R"([{"op":"Del"},{"op":1},{"val":null}])");
    ASSERT_EQ(items.size(), 3u);
    EXPECT_EQ(items[0].operation, Operation::del);
    EXPECT_EQ(items[1].operation, Operation::del);
    EXPECT_EQ(TessaryJson::DeserializeObject<std::optional<Item>>("null").has_value(), false);
}

TEST(Json, FloatsArePreservedExactly) {
    using Limits = std::numeric_limits<float>;
    for (const float value : {0.1f, -0.0f, 1e20f, 16777216.0f, Limits::max(), Limits::denorm_min(), Limits::infinity(),
                              -Limits::infinity(), Limits::quiet_NaN()}) {
        const std::string text = TessaryJson::SerializeObject(value);
        const auto back = TessaryJson::DeserializeObject<float>(text);
        // Compared as text, because NaN does not equal itself.
        EXPECT_EQ(ToText(back), ToText(value)) << text;
        // Tells -0 from 0, which compare as equal.
        EXPECT_EQ(std::signbit(back), std::signbit(value)) << text;
    }
}

TEST(Json, AMismatchedValueIsAnError) {
    // A message begins with the name of the member, if there is one, and gives the kinds of token,
    // not their content: the "secret" in the list case does not show up. Values one past the
    // limit, such as 256 for uint8_t, are out of range and do not wrap around.
    const struct {
        const char* text;
        const char* message;
    } cases[] = {
        {"null", "Invalid token type. Expected: StartObject, Was: Null"},
        {"[]", "Invalid token type. Expected: StartObject, Was: StartArray"},
        {R"({"number":null})", "number: Invalid token type. Expected: Integer, Was: Null"},
        {R"({"number":"5"})", "number: Invalid token type. Expected: Integer, Was: String"},
        {R"({"number":1.5})", "number: Invalid token type. Expected: Integer, Was: Float"},
        {R"({"ratio":true})", "ratio: Invalid token type. Expected: Float, Was: Boolean"},
        {R"({"text":{}})", "text: Invalid token type. Expected: String, Was: StartObject"},
        {R"({"list":"secret"})", "list: Invalid token type. Expected: StartArray, Was: String"},
        {R"({"octet":256})", "octet: Number out of range"},
        {R"({"number":2147483648})", "number: Number out of range"},
        {R"({"large":9223372036854775808})", "large: Number out of range"},
        {R"({"id":-1})", "id: Number out of range"},
        {R"({"ratio":1e300})", "ratio: Number out of range"},
    };
    for (const auto& [text, message] : cases) {
        try {
            TessaryJson::DeserializeObject<Numbers>(text);
            // Reached just when nothing was thrown, so a text that is accepted by mistake fails
            // the test.
            ADD_FAILURE() << text;
        } catch (const JsonException& error) {
            EXPECT_EQ(error.Message(), message);
        }
    }
    EXPECT_THROW(TessaryJson::DeserializeObject<Operation>(R"("drop")"), JsonException);
}

TEST(Json, ErrorsNeverQuoteTheText) {
    // A million open brackets must end in an exception and not exhaust the stack. The variant with
    // matching closing brackets is refused as a syntax error too, so depth alone is enough.
    const std::string deep(1'000'000, '[');
    for (const std::string& text : {std::string(), std::string(R"({"password":"secret)"), std::string("secret"),
                                    std::string(R"({"a":1} secret)"), std::string("[1,]"), std::string("\"\xFF\""),
                                    std::string("1e999"), deep, deep + std::string(deep.size(), ']')}) {
        try {
            // The target type is a string, yet an array such as [1,] must fail for its syntax and
            // not for its type.
            TessaryJson::DeserializeObject<std::string>(text);
            ADD_FAILURE() << text;
        } catch (const JsonSyntaxException& error) {
            EXPECT_EQ(error.ToString().find("secret"), std::string::npos) << error.ToString();
        }
    }
}

template <class T>
std::string ReadAgain(const std::string& text) {
    // Returns either the rewritten text or the error message, so one comparison covers success and
    // failure alike.
    try {
        return TessaryJson::SerializeObject(TessaryJson::DeserializeObject<T>(text));
    } catch (const JsonException& error) {
        return error.Message();
    }
}

TEST(Json, EngineTypesAreWrittenAsOneText) {
    EXPECT_EQ(ReadAgain<Vector2>(R"("1,2.5")"), R"("1,2.5")");
    // Components after the third are ignored, even one that is not a number.
    EXPECT_EQ(ReadAgain<Vector3>(R"("1.5,-2,0,9,x")"), R"("1.5,-2,0")");
    EXPECT_EQ(ReadAgain<Quaternion>(R"("0.1,0.2,0.3,1")"), R"("0.1,0.2,0.3,1")");
    // The constructor takes w first, but the text puts it last: (1, 0.1, 0.2, 0.3) becomes
    // 0.1,0.2,0.3,1.
    EXPECT_EQ(TessaryJson::SerializeObject(Quaternion(1, 0.1f, 0.2f, 0.3f)), R"("0.1,0.2,0.3,1")");
    EXPECT_EQ(ReadAgain<Color>(R"("0,0.5,1,1")"), R"("0,0.5,1,1")");
    EXPECT_EQ(ReadAgain<Color32>(R"("255,0,16,128")"), R"("255,0,16,128")");

    // Too few components, an empty one or one that does not fit its type fail as a whole, and this
    // message does quote the text.
    EXPECT_EQ(ReadAgain<Vector3>(R"("1,2")"), "Failed to deserialize Vector3 from '1,2'");
    EXPECT_EQ(ReadAgain<Quaternion>(R"("1,,3,4")"), "Failed to deserialize Quaternion from '1,,3,4'");
    EXPECT_EQ(ReadAgain<Color32>(R"("256,0,0,0")"), "Failed to deserialize Color32 from '256,0,0,0'");
    EXPECT_EQ(ReadAgain<Vector2>("5"), "Invalid token type. Expected: String, Was: Integer");
    EXPECT_EQ(ReadAgain<std::optional<Vector2>>("null"), "null");
}

}  // namespace
}  // namespace tessary

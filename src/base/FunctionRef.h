// A procedure lent to an operation for the time of its call: a function, or a lambda with what it captures.
#pragma once

#include <concepts>
#include <memory>
#include <type_traits>
#include <utility>

template <class Signature> class FunctionRef;

template <class Result, class... Values> class FunctionRef<Result(Values...)> {
public:
    template <class Procedure>
        requires(!std::same_as<std::remove_cvref_t<Procedure>, FunctionRef> &&
                 std::is_invocable_r_v<Result, Procedure&, Values...>)
    FunctionRef(Procedure&& procedure [[clang::lifetimebound]]) {
        using Plain = std::remove_reference_t<Procedure>;
        if constexpr (std::is_function_v<Plain>) {
            function_ = reinterpret_cast<void (*)()>(&procedure);
            call_ = [](const FunctionRef& self, Values... values) -> Result {
                return reinterpret_cast<Plain*>(self.function_)(std::forward<Values>(values)...);
            };
        } else {
            object_ = const_cast<void*>(static_cast<const void*>(std::addressof(procedure)));
            call_ = [](const FunctionRef& self, Values... values) -> Result {
                return (*static_cast<Plain*>(self.object_))(std::forward<Values>(values)...);
            };
        }
    }
    Result operator()(Values... values) const { return call_(*this, std::forward<Values>(values)...); }

private:
    union {
        void* object_;
        void (*function_)();
    };
    Result (*call_)(const FunctionRef&, Values...);
};
